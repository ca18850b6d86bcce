/*
 * Runs a job on its own thread while holding a named lock, and goes back to trying for the lock
 * when the job ends. The second constructor wraps a returning job in a loop and hands that to the
 * first, so the lock is kept between runs.
 */
#include "state/duty.h"

#include "base/log/log.h"
#include "base/sleep.h"
#include "state/locks.h"

namespace state {
namespace {

constexpr std::chrono::seconds kRetryInterval(1);

void LogFailure(const std::string& name, const std::exception& error) {
    base::log::Error("The duty {} failed: {}", name, error.what());
}

void TryOnce(Locks& locks, const std::string& name, const std::function<void(std::stop_token)>& job,
             const std::stop_token& ending) {
    try {
        const LockHandle held = locks.TryLock(name);
        if (!held) return;
        // Joins two reasons to stop, the end of the duty and the loss of the lock, in the one
        // token that the job sees. The callbacks are destroyed before the handle, so they never
        // outlive it.
        std::stop_source stop;
        const auto request_stop = [&stop] { stop.request_stop(); };
        const std::stop_callback at_end(ending, request_stop);
        const std::stop_callback at_loss(held->StopToken(), request_stop);
        job(stop.get_token());
    } catch (const std::exception& error) {
        LogFailure(name, error);
    }
}

}  // namespace

Duty::Duty(Locks& locks, std::string name, std::function<void(std::stop_token)> job)
    : thread_([&locks, name = std::move(name), job = std::move(job)](const std::stop_token& ending) {
          for (; !ending.stop_requested(); base::Sleep(kRetryInterval, ending)) TryOnce(locks, name, job, ending);
      }) {}

Duty::Duty(Locks& locks, const std::string& name, std::chrono::milliseconds interval,
           std::function<void(std::stop_token)> job)
    : Duty(locks, name, [name, interval, job = std::move(job)](const std::stop_token& stop) {
          for (; !stop.stop_requested(); base::Sleep(interval, stop)) {
              // Caught within the loop, or one failure would end the loop and give up the lock.
              try {
                  job(stop);
              } catch (const std::exception& error) {
                  LogFailure(name, error);
              }
          }
      }) {}

}  // namespace state
