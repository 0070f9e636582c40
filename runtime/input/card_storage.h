// The file behind a memory card. While the card is in, its file is open and locked, and frames that
// change are written in place: each is in the file at once, whatever becomes of this program, and
// nothing else in the file is touched. A thread of its own then carries them to the disk.
// Emulation thread only.
#pragma once

#include <sys/stat.h>

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "input/card_files.h"

using CardImage = std::array<uint8_t, CARD_BYTES>;

// What a card file holds. Adapters that copy cards put a header of their own before the image; what
// follows it belongs to mods.
struct CardContent {
    std::vector<uint8_t> header;
    CardImage image{};
    std::vector<uint8_t> extension;
    bool extension_lost = false;  // it is too long, or could not be read: the file must stay
};

// Where the image begins in a file of this size. `read` fills a buffer from an offset or fails.
uint64_t card_image_offset(uint64_t file_size,
                           const std::function<bool(uint64_t, void*, size_t)>& read);

class CardStorage {
  public:
    enum class State {
        OURS,       // it holds what this program left there, and nobody else writes to it
        IN_USE,     // another program has the card
        PROTECTED,  // against writing
        CHANGED,    // somebody wrote to it, or put another file in its place
        GONE,
        UNREACHABLE
    };

    CardStorage();
    ~CardStorage();
    CardStorage(const CardStorage&) = delete;
    CardStorage& operator=(const CardStorage&) = delete;

    // False unless it is a regular file that can be read.
    bool open(const std::string& path);
    void close();  // waits for the disk

    // False when the file is shorter than a card.
    bool read(CardContent& content);

    // `image` is what the file should hold.
    State check(const CardImage& image);

    // False with errno set; the frame is then as it was.
    bool write_frame(uint32_t frame, const uint8_t* data, const uint8_t* old);
    void carry_to_disk();  // returns at once

    // Waits until all is there. 0, or the error of the disk.
    int wait_for_disk();

  private:
    class DiskThread;

    bool lock();
    bool read_at(uint64_t offset, void* buffer, size_t size) const;
    void remember();  // the file as it is now

    std::string path_;
    int fd_ = -1;
    bool writable_ = false;
    uint64_t image_offset_ = 0;
    struct stat seen_ {};
    std::unique_ptr<DiskThread> disk_;
};
