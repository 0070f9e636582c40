// Runs many independent jobs on a few threads. The calling thread works, too, and returns when all
// are done. Any thread.
#pragma once

#include <cstddef>
#include <functional>

namespace psx_texpreload {

// Calls job(0) to job(count - 1), each once. Returns how many ended with an exception.
size_t run(size_t count, unsigned thread_limit, const std::function<void(size_t)>& job);

}  // namespace psx_texpreload
