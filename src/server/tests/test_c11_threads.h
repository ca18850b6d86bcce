/*
 * Defines the C11 functions for threads, mutexes and conditions by calls to their POSIX
 * counterparts, but only in a build with the thread sanitiser; elsewhere it is empty. Posix turns
 * the handles, Result turns the error codes, and Run fits a C11 thread function to the form POSIX
 * wants. The definitions aren't inline, so include it in one source file of a program.
 */
#pragma once

// The Kafka library uses the threads and locks of C11, which the thread sanitiser doesn't know. In its build they are
// those of POSIX, as they are inside the C library.
#ifdef __SANITIZE_THREAD__

#include <pthread.h>
#include <threads.h>

#include <cerrno>
#include <cstdint>
#include <utility>

namespace {

// The casts below lay a POSIX object in the memory of a C11 one, which needs equal sizes.
static_assert(sizeof(mtx_t) == sizeof(pthread_mutex_t) && sizeof(cnd_t) == sizeof(pthread_cond_t));

pthread_mutex_t* Posix(mtx_t* mutex) { return reinterpret_cast<pthread_mutex_t*>(mutex); }
pthread_cond_t* Posix(cnd_t* condition) { return reinterpret_cast<pthread_cond_t*>(condition); }

int Result(int error) {
    if (error == 0) return thrd_success;
    return error == ETIMEDOUT ? thrd_timedout : thrd_error;
}

using Work = std::pair<thrd_start_t, void*>;

// Owns the pair that thrd_create made with new: it copies it, frees it and then calls the work.
// The int result travels inside the pointer, and thrd_join takes it out again.
void* Run(void* data) {
    const Work work = *static_cast<Work*>(data);
    delete static_cast<Work*>(data);
    return reinterpret_cast<void*>(static_cast<std::intptr_t>(work.first(work.second)));
}

}  // namespace

extern "C" {

int thrd_create(thrd_t* thread, thrd_start_t work, void* argument) {
    return Result(pthread_create(thread, nullptr, Run, new Work(work, argument)));
}
int thrd_join(thrd_t thread, int* result) {
    void* value = nullptr;
    const int error = pthread_join(thread, &value);
    if (result) *result = static_cast<int>(reinterpret_cast<std::intptr_t>(value));
    return Result(error);
}

int mtx_init(mtx_t* mutex, int type) {
    pthread_mutexattr_t kind;
    pthread_mutexattr_init(&kind);
    if (type & mtx_recursive) pthread_mutexattr_settype(&kind, PTHREAD_MUTEX_RECURSIVE);
    return Result(pthread_mutex_init(Posix(mutex), &kind));
}
int mtx_lock(mtx_t* mutex) { return Result(pthread_mutex_lock(Posix(mutex))); }
int mtx_unlock(mtx_t* mutex) { return Result(pthread_mutex_unlock(Posix(mutex))); }
void mtx_destroy(mtx_t* mutex) { pthread_mutex_destroy(Posix(mutex)); }

int cnd_init(cnd_t* condition) { return Result(pthread_cond_init(Posix(condition), nullptr)); }
int cnd_signal(cnd_t* condition) { return Result(pthread_cond_signal(Posix(condition))); }
int cnd_broadcast(cnd_t* condition) { return Result(pthread_cond_broadcast(Posix(condition))); }
int cnd_wait(cnd_t* condition, mtx_t* mutex) { return Result(pthread_cond_wait(Posix(condition), Posix(mutex))); }
// `until` is a point in time and no duration, in both standards.
int cnd_timedwait(cnd_t* condition, mtx_t* mutex, const timespec* until) {
    return Result(pthread_cond_timedwait(Posix(condition), Posix(mutex), until));
}
void cnd_destroy(cnd_t* condition) { pthread_cond_destroy(Posix(condition)); }

}  // extern "C"

#endif
