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

    std::string temporary = target.string() + ".XXXXXX";
    const int fd = mkostemp(temporary.data(), O_CLOEXEC);
    if (fd < 0) {
        return report(error, target, "write beside", errno);
    }

    struct stat old;
    const mode_t mode = stat(target.c_str(), &old) == 0 ? old.st_mode & 0777 : 0644;
    errno = 0;
    bool good = fchmod(fd, mode) == 0 && write(fd) && fsync(fd) == 0;
    int code = errno;
    if (close(fd) != 0 && good) {
        good = false;
        code = errno;
    }
    if (!good) {
        unlink(temporary.c_str());
        return report(error, target, "write", code ? code : EIO);
    }
    if (rename(temporary.c_str(), target.c_str()) != 0) {
        code = errno;
        unlink(temporary.c_str());
        return report(error, target, "replace", code);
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
