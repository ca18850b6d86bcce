#include "base/allocator.h"

#ifdef QUENRIFT_JEMALLOC

#include <jemalloc/jemalloc.h>

#include <cstring>

#include "base/log/log.h"

// Read before main; the variable MALLOC_CONF overrides it. There are hundreds of threads, and an idle one keeps its
// cache: so few arenas, and short caches for small objects only. Huge pages would round every arena up to megabytes.
const char* malloc_conf =
    "narenas:4,tcache_max:4096,tcache_nslots_small_max:50,thp:never,dirty_decay_ms:3000,muzzy_decay_ms:0,max_"
    "background_threads:1";

void base::ReturnFreedMemoryInBackground() {
    bool on = true;
    if (const int failure = mallctl("background_thread", nullptr, nullptr, &on, sizeof on))
        log::Warning("freed memory won't go back to the system while the server is idle: {}", std::strerror(failure));
}

#else

void base::ReturnFreedMemoryInBackground() {}

#endif
