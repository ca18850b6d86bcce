#pragma once

// The program allocates with jemalloc, except under a sanitiser, which brings its own allocator.
namespace base {

// Starts the allocator's thread that gives freed memory back to the system within seconds. Without it that happens only
// in the course of later allocations, and so never in an idle process. The server's short-lived and single-threaded
// children don't start it.
void ReturnFreedMemoryInBackground();

}  // namespace base
