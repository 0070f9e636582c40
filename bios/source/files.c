// Open files and the devices behind them. A name is a device, its number and a path:
// "cdrom:\DATA\CAR.BIN;1", "bu10:SCUS-97731BEST". Handles 0 and 1 are the console.
#include "kernel.h"

enum { MAX_FILES = 16, MAX_DEVICES = 10 };

static int error_of_last_call;

static int fail(int error) {
    error_of_last_call = error;
    return -1;
}

// Console

static int console_open(File* file, const char* path, uint32_t mode) {
    (void)path;
    (void)mode;
    file->flags = DEVICE_CHARACTERS | DEVICE_CONSOLE;
    return 0;
}

static int console_read(File* file, void* to, int size) {
    (void)file;
    (void)to;
    (void)size;
    return 0;
}

static int console_write(File* file, const void* from, int size) {
    (void)file;
    const char* text = from;
    for (int i = 0; i < size; i++) {
        put_console(text[i]);
    }
    return size;
}

static const Device console_device = {
    .name = "tty",
    .flags = DEVICE_CHARACTERS | DEVICE_CONSOLE,
    .sector_size = 1,
    .title = "CONSOLE",
    .open = console_open,
    .read = console_read,
    .write = console_write,
};

// Devices

// Files without an owner, for calls that name a device but open nothing.
typedef struct Place {
    File file;
    const char* path;
} Place;

static const Device* find_device(const char* name, int size) {
    for (int i = 0; i < MAX_DEVICES; i++) {
        const Device* device = &kernel_tables.devices[i];
        if (device->name && length(device->name) == size &&
            same_letters(device->name, name, size)) {
            return device;
        }
    }
    return 0;
}

// Takes a name apart. False when there is no such device.
static bool locate(const char* name, Place* place) {
    clear_bytes(place, sizeof *place);
    const int letters = span_without(name, "0123456789:");
    const Device* device = letters ? find_device(name, letters) : 0;
    if (!device) {
        fail(ERROR_NO_DEVICE);
        return false;
    }
    char* end;
    place->file.number = parse_unsigned(name + letters, &end, 16);
    place->file.device = device;
    place->file.flags = device->flags;
    place->path = *end == ':' ? end + 1 : end;
    return true;
}

int add_device(const Device* device) {
    for (int i = 0; i < MAX_DEVICES; i++) {
        Device* free = &kernel_tables.devices[i];
        if (!free->name) {
            *free = *device;
            if (free->init) {
                free->init();
            }
            return 1;
        }
    }
    return 0;
}

int remove_device(const char* name) {
    Device* device = (Device*)find_device(name, length(name));
    if (!device) {
        return 0;
    }
    if (device->remove) {
        device->remove();
    }
    device->name = 0;
    return 1;
}

void print_devices(void) {
    for (int i = 0; i < MAX_DEVICES; i++) {
        const Device* device = &kernel_tables.devices[i];
        if (device->name) {
            print("%s:  %s\n", device->name, device->title ? device->title : "");
        }
    }
}

void install_devices(void) {
    kernel_tables.files_size = MAX_FILES * sizeof(File);
    kernel_tables.files = kernel_allocate(kernel_tables.files_size);
    kernel_tables.devices_size = MAX_DEVICES * sizeof(Device);
    kernel_tables.devices = kernel_allocate(kernel_tables.devices_size);
    clear_bytes(kernel_tables.files, kernel_tables.files_size);
    clear_bytes(kernel_tables.devices, kernel_tables.devices_size);
    add_device(&console_device);
    open_file("tty00:", OPEN_READ);
    open_file("tty00:", OPEN_WRITE);
}

// Files

static File* file_of(int handle) {
    if (handle < 0 || handle >= MAX_FILES || !kernel_tables.files[handle].mode) {
        fail(ERROR_BAD_FILE);
        return 0;
    }
    return &kernel_tables.files[handle];
}

int open_file(const char* name, uint32_t mode) {
    Place place;
    if (!locate(name, &place)) {
        return -1;
    }
    for (int handle = 0; handle < MAX_FILES; handle++) {
        File* file = &kernel_tables.files[handle];
        if (file->mode) {
            continue;
        }
        *file = place.file;
        file->mode = mode | OPEN_READ;
        file->handle = handle;
        if (!file->device->open || file->device->open(file, place.path, mode) != 0) {
            file->mode = 0;
            return fail(file->error);
        }
        return handle;
    }
    return fail(ERROR_TOO_MANY_FILES);
}

int seek_file(int handle, int offset, int origin) {
    File* file = file_of(handle);
    if (!file) {
        return -1;
    }
    const int base = origin == 0 ? 0 : origin == 1 ? (int)file->position : (int)file->size;
    if (base + offset < 0) {
        return fail(ERROR_BAD_ARGUMENT);
    }
    file->position = base + offset;
    return file->position;
}

int read_file(int handle, void* to, int size) {
    File* file = file_of(handle);
    if (!file || !file->device->read) {
        return -1;
    }
    const int done = file->device->read(file, to, size);
    return done < 0 ? fail(file->error) : done;
}

int write_file(int handle, const void* from, int size) {
    File* file = file_of(handle);
    if (!file || !file->device->write) {
        return -1;
    }
    const int done = file->device->write(file, from, size);
    return done < 0 ? fail(file->error) : done;
}

int close_file(int handle) {
    File* file = file_of(handle);
    if (!file) {
        return -1;
    }
    if (file->device->close) {
        file->device->close(file);
    }
    file->mode = 0;
    return handle;
}

int control_file(int handle, int command, int argument) {
    File* file = file_of(handle);
    return file && file->device->control ? file->device->control(file, command, argument) : -1;
}

int file_device_flags(int handle) {
    const File* file = file_of(handle);
    return file ? file->flags : 0;
}

int get_file_character(int handle) {
    uint8_t character;
    return read_file(handle, &character, 1) == 1 ? character : -1;
}

int put_file_character(int character, int handle) {
    const uint8_t byte = character;
    return write_file(handle, &byte, 1) == 1 ? character : -1;
}

// Calls that name a file without opening it

// The place of the last first_file, for next_file.
static Place directory;

DirectoryEntry* first_file(const char* name, DirectoryEntry* entry) {
    if (!locate(name, &directory) || !directory.file.device->first) {
        return 0;
    }
    return directory.file.device->first(&directory.file, directory.path, entry);
}

DirectoryEntry* next_file(DirectoryEntry* entry) {
    const Device* device = directory.file.device;
    return device && device->next ? device->next(&directory.file, entry) : 0;
}

// 1 when the device has done it.
static int report(const Place* place, int done) {
    if (!done) {
        fail(place->file.error);
    }
    return done;
}

int erase_file(const char* name) {
    Place place;
    return locate(name, &place) && place.file.device->erase
               ? report(&place, place.file.device->erase(&place.file, place.path))
               : 0;
}

int undelete_file(const char* name) {
    Place place;
    return locate(name, &place) && place.file.device->undelete
               ? report(&place, place.file.device->undelete(&place.file, place.path))
               : 0;
}

int format_device(const char* name) {
    Place place;
    return locate(name, &place) && place.file.device->format
               ? report(&place, place.file.device->format(&place.file))
               : 0;
}

int change_directory(const char* name) {
    Place place;
    return locate(name, &place) && place.file.device->change_directory
               ? report(&place, place.file.device->change_directory(&place.file, place.path))
               : 0;
}

int rename_file(const char* old_name, const char* new_name) {
    Place from;
    Place to;
    return locate(old_name, &from) && locate(new_name, &to) && from.file.device->rename
               ? report(&from, from.file.device->rename(&from.file, from.path, &to.file, to.path))
               : 0;
}

int test_device(const char* name) {
    Place place;
    return locate(name, &place) && place.file.device->test
               ? place.file.device->test(&place.file, place.path)
               : 0;
}

int last_error(void) {
    return error_of_last_call;
}

int last_file_error(int handle) {
    return handle >= 0 && handle < MAX_FILES ? (int)kernel_tables.files[handle].error : 0;
}
