// Texts that a crashed program can still write: with system calls alone, without memory of its own,
// locks or stdio, so that signal handlers may use them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

class ReportText {
  public:
    void text(std::string_view piece) { write(piece.data(), piece.size()); }
    void hex(const uint8_t* bytes, size_t count);  // two digits for each

    // Of printf it knows %s, %d, %u, %x and %X, with the lengths l and ll and with zeros in front
    // (%08X).
    void format(const char* format, ...) __attribute__((format(printf, 2, 3)));

  protected:
    ~ReportText() = default;

  private:
    virtual void write(const char* text, size_t length) = 0;
    virtual void write_argument(std::string_view text) { this->text(text); }  // of %s
    void number(uint64_t value, unsigned base, int digits, bool capitals);
};

class FileName : public ReportText {
  public:
    const char* c_str() const { return text_; }
    bool complete() const { return complete_; }

  private:
    void write(const char* text, size_t length) override;

    char text_[4096] = {};
    size_t length_ = 0;
    bool complete_ = true;
};

// A JSON file: format() escapes its texts. The file takes its name when all of it is written; until
// then an older one stays.
class ReportFile : public ReportText {
  public:
    explicit ReportFile(const char* path);  // the text must outlive the object
    ~ReportFile();                          // forgets what was not saved
    ReportFile(const ReportFile&) = delete;
    ReportFile& operator=(const ReportFile&) = delete;

    bool save();  // false when it could not be written

  private:
    void write(const char* text, size_t length) override;
    void write_argument(std::string_view text) override;
    void flush();

    const char* path_;
    FileName temporary_;
    int fd_;
    bool good_;
    size_t length_ = 0;
    char buffer_[4096];
};
