#pragma once

#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <set>
#include <stop_token>
#include <string>
#include <vector>

#include "base/workers.h"
#include "config/settings.h"
#include "scripts/containers/docker.h"
#include "scripts/containers/images.h"
#include "scripts/containers/log_reader.h"
#include "scripts/processes/processes.h"

namespace scripts {

// A program that runs in a container of its own.
struct ContainerJob {
    std::string image;
    std::string name;     // the container's name begins with it
    std::string project;  // whose network it joins
    std::vector<std::string> arguments;
    Environment variables;
    std::vector<std::filesystem::path> files;  // that it can read, under their own paths
    bool compiles = false;
};

// Runs programs in containers, within the same limits as Processes. Each container is removed with the end of its run;
// those of a killed server by its reaper, or else by the next server.
class Containers {
public:
    // `folder` is the server's.
    Containers(const config::CmdFlag& flag, std::filesystem::path folder, Processes& processes);

    // Blocks until the program has ended. The time counts from when one of the `MaxContainerParallel` places is free.
    // The errors of one that has failed hold its output, too. Throws Error when the engine can't run it.
    Ended Run(const ContainerJob& job, std::chrono::seconds time, const std::stop_token& stop);

private:
    class Place;
    struct Removal;

    Ended Supervise(const ContainerJob& job, const std::string& name, const Docker::Limit& limit);
    void Start(const ContainerJob& job, const std::string& name, const Docker::Limit& limit);
    void EnsureNetwork(const std::string& network, const Docker::Limit& limit);
    std::string HostPath(const std::filesystem::path& file) const;
    // Nothing when it exceeds the limit of all output.
    bool FollowLog(const std::string& path, const Docker::Limit& limit);
    std::optional<LogReader> ReadLog(const std::string& path, const Docker::Limit& limit);
    void StopAndRemoveContainer(const std::string& name, bool has_ended);
    void RemoveLeftovers(const std::stop_token& stop);

    Processes& processes_;
    const std::filesystem::path folder_;
    const std::filesystem::path host_folder_;  // the same folder as the engine knows it
    const std::string subnet_;
    const std::int64_t max_memory_;
    const std::size_t max_running_;
    const std::string server_;  // its mark
    Docker docker_;
    Images images_{docker_};
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::set<std::string> running_;  // by the containers' names
    base::PeriodicTask tidying_;
};

// The reaper's work, once the server has ended.
void RemoveContainersOfServer();

// The range with the host's part of the address set to zero, which engines insist on. Anything else stays as it is.
std::string NetworkRange(const std::string& subnet);

}  // namespace scripts
