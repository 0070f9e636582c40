// Starts other programs directly, without a shell: arguments reach the child exactly as given.
// Any thread.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

struct ChildProcess;

// Lets other threads end a child while it runs, together with all that it has started.
class ChildGroup {
  public:
    // A child that has not been started yet then never is; for one that has ended nothing happens.
    void end(int signal);

  private:
    friend int run_child(const ChildProcess&, const std::function<void(std::string_view)>&,
                         std::string*);

    std::mutex mutex_;
    pid_t leader_ = 0;  // 0: none, or it may be somebody else's by now
    bool ended_ = false;
};

struct ChildProcess {
    std::vector<std::string> arguments;    // the first is the program, looked up in PATH
    std::vector<std::string> environment;  // "NAME=value", added to or replacing our own
    std::string folder;                    // working folder; empty: ours
    bool merge_errors = true;              // standard error goes the way of standard output
    ChildGroup* group = nullptr;           // what the child leaves running ends with it, too
    uint64_t largest_file = 0;             // bytes; SIGXFSZ ends it beyond them. 0: any
};

// Whether PATH has a program of this name.
bool is_in_path(std::string_view program);

// What the calling thread does from now on, and the programs that it starts, leaves the CPU to the
// game whenever that wants it.
void work_in_background();

// Runs to the end. `on_output` (may be empty) gets the output as it comes, in pieces of any size.
// Returns the exit status, 128 + signal for a killed child, or -1 with `error` (may be null) set
// when it could not be started.
int run_child(const ChildProcess& child, const std::function<void(std::string_view)>& on_output,
              std::string* error = nullptr);

// Puts the program in this one's place, with the first argument as its name. Returns only when that
// failed, with errno set.
void become_program(const std::string& program, std::vector<std::string> arguments);

// ---- This program again ----
//
// Starts the program again in its own place, and writes arguments as one line for systems that hand
// them over so.

// Replaces the running program by itself with these arguments. Returns only when that failed, with
// errno set.
void psx_relaunch_self(int argc, char** argv);

// One argument, in quotes where it needs them, so that Windows programs read it back as it is.
// Returns the length of the whole; a null `text` only measures.
size_t psx_win_cmdline_quote(const char* argument, char* text, size_t size);

// All of them, with blanks between. The caller frees it; null without memory.
char* psx_win_cmdline_join(int argc, const char* const* argv);
