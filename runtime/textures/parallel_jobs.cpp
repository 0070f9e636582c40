#include "textures/parallel_jobs.h"

#include <algorithm>
#include <atomic>
#include <system_error>
#include <thread>
#include <vector>

namespace psx_texpreload {
namespace {

struct Joiner {
    std::vector<std::thread> threads;
    ~Joiner() {
        for (std::thread& thread : threads) {
            thread.join();
        }
    }
};

}  // namespace

size_t run(size_t count, unsigned thread_limit, const std::function<void(size_t)>& job) {
    std::atomic<size_t> next = 0, errors = 0;
    const auto work = [&] {
        for (size_t index; (index = next.fetch_add(1)) < count;) {
            try {
                job(index);
            } catch (...) {
                errors++;
            }
        }
    };
    {
        const size_t wanted = std::min<size_t>(
            {std::max(1u, std::thread::hardware_concurrency()), std::max(1u, thread_limit), count});
        Joiner others;
        others.threads.reserve(wanted);
        try {
            while (others.threads.size() + 1 < wanted) {
                others.threads.emplace_back(work);
            }
        } catch (const std::system_error&) {
            // Fewer threads than wanted do the same work.
        }
        work();
    }
    return errors;
}

}  // namespace psx_texpreload
