#include "support/replace_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

namespace {

bool report(std::string* error, const std::filesystem::path& path, const char* step, int code) {
    if (error) {
        *error = "cannot " + std::string(step) + " " + path.string() + ": " + std::strerror(code);
    }
    return false;
}

// A rename is only on the disk once its folder is. Some file systems refuse this: no harm done.
void flush_folder(const std::filesystem::path& folder) {
    const int fd = open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (fd >= 0) {
        fsync(fd);
        close(fd);
    }
}

// The new content until it stands in the target's place. Where the file system allows it, the draft
// has no name while it is written, so that a kill leaves nothing beside the target.
class Draft {
  public:
    explicit Draft(const std::filesystem::path& target) : target_(target.string()) {
        const std::string folder = target.has_parent_path() ? target.parent_path().string() : ".";
        if (access(OPEN_FILES, X_OK) == 0) {
            fd_ = open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
        }
        if (fd_ < 0) {
            std::string name = target_ + ".XXXXXX";
            fd_ = mkostemp(name.data(), O_CLOEXEC);
            name_ = fd_ < 0 ? "" : name;
        }
    }
    ~Draft() {
        if (!name_.empty()) {
            unlink(name_.c_str());
        }
        if (fd_ >= 0) {
            close(fd_);
        }
    }
    Draft(const Draft&) = delete;
    Draft& operator=(const Draft&) = delete;

    int fd() const { return fd_; }

    bool replace_target() {
        if ((name_.empty() && !take_a_name()) || rename(name_.c_str(), target_.c_str()) != 0) {
            return false;
        }
        name_.clear();
        return true;
    }

  private:
    static constexpr const char* OPEN_FILES = "/proc/self/fd";

    bool take_a_name() {
        const std::string self = std::string(OPEN_FILES) + "/" + std::to_string(fd_);
        const std::string stem = target_ + "." + std::to_string(getpid()) + "-";
        for (int i = 0;; ++i) {
            const std::string name = stem + std::to_string(i);
            if (linkat(AT_FDCWD, self.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) == 0) {
                name_ = name;
                return true;
            }
            if (errno != EEXIST) {
                return false;
            }
        }
    }

    std::string target_;
    std::string name_;  // empty: none yet, or already the target's
    int fd_ = -1;
};

}  // namespace

bool write_all(int fd, const void* data, size_t size) {
    const char* bytes = static_cast<const char*>(data);
    while (size != 0) {
        const ssize_t written = write(fd, bytes, size);
        if (written < 0) {
            if (errno == EINTR) {
                continue;
            }
            return false;
        }
        bytes += written;
        size -= size_t(written);
    }
    return true;
}

bool replace_file_with(const std::filesystem::path& link, const std::function<bool(int fd)>& write,
                       std::string* error) {
    // A link stays a link: the file that it names is replaced.
    std::error_code ignored;
    std::filesystem::path target = std::filesystem::canonical(link, ignored);
    if (ignored) {
        target = link;
    }

    Draft draft(target);
    if (draft.fd() < 0) {
        return report(error, target, "write beside", errno);
    }
    struct stat old;
    const mode_t mode = stat(target.c_str(), &old) == 0 ? old.st_mode & 0777 : 0644;
    errno = 0;
    if (fchmod(draft.fd(), mode) != 0 || !write(draft.fd()) || fsync(draft.fd()) != 0) {
        return report(error, target, "write", errno ? errno : EIO);
    }
    if (!draft.replace_target()) {
        return report(error, target, "replace", errno);
    }
    flush_folder(target.parent_path());
    return true;
}

bool replace_file(const std::filesystem::path& target, const void* data, size_t size,
                  std::string* error) {
    return replace_file_with(
        target, [&](int fd) { return write_all(fd, data, size); }, error);
}

bool replace_file(const std::filesystem::path& target, std::string_view text, std::string* error) {
    return replace_file(target, text.data(), text.size(), error);
}
