// Starts other programs directly, without a shell: arguments reach the child exactly as given.
// Any thread.
#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct ChildProcess {
    std::vector<std::string> arguments;    // the first is the program, looked up in PATH
    std::vector<std::string> environment;  // "NAME=value", added to or replacing our own
    std::string folder;                    // working folder; empty: ours
    bool merge_errors = true;              // standard error goes the way of standard output
};

// Runs to the end. `on_output` (may be empty) gets the output as it comes, in pieces of any size.
// Returns the exit status, 128 + signal for a killed child, or -1 with `error` (may be null) set
// when it could not be started.
int run_child(const ChildProcess& child, const std::function<void(std::string_view)>& on_output,
              std::string* error = nullptr);
