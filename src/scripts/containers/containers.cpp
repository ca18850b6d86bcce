#include "scripts/containers/containers.h"

#include <arpa/inet.h>
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <csignal>
#include <cstdlib>
#include <thread>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/log/log.h"
#include "base/network/addresses.h"
#include "scripts/containers/log_reader.h"
#include "scripts/processes/orphans.h"

namespace scripts {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Whose a container is: the folder of its server, as the engine's machine knows it, and the mark of that process.
constexpr std::string_view kFolderLabel = "quenrift.folder";
constexpr std::string_view kServerLabel = "quenrift.server";

// The part of one processor that a script may use. A compiler would take minutes with it.
constexpr double kScriptShare = 0.3;
constexpr double kCompilerShare = 1;
constexpr std::int64_t kPeriod = 100'000;

// With its volume, even if it runs.
constexpr const char* kRemoveNow = "?force=1&v=1";

constexpr auto kTidyingPause = 60s;
constexpr auto kLastCallLimit = 30s;  // of a call after the end of a run
// A slow engine holds up neither the end of a run nor that of the server for long: what is left then goes later.
constexpr auto kRemovalCallLimit = 5s;
constexpr auto kShutdownCallLimit = 3s;

// How often, and with which pause, the reaper looks for containers: an engine may still make those asked for last.
constexpr int kReaperRounds = 5;
constexpr auto kReaperPause = 2s;

constexpr int kKilled = 128 + SIGKILL;  // the exit status of a program that was

std::filesystem::path HostFolder(const config::CmdFlag& flag, const std::filesystem::path& folder) {
    // Only a server of a cluster is taken to run in a container itself.
    return flag.IsCluster() && !flag.appHostAbsolutePath.empty() ? std::filesystem::path(flag.appHostAbsolutePath)
                                                                 : folder;
}

std::string ContainerName(const std::string& name) {
    std::string safe = "quenrift-" + name.substr(0, 150);
    std::ranges::replace_if(
        safe, [](unsigned char c) { return c >= 0x80 || (!std::isalnum(c) && c != '_' && c != '.'); }, '-');
    return safe + "-" + base::RandomHex(8);
}

// The containers with this label, running or not: each name with the mark of its server.
std::vector<std::pair<std::string, std::string>> ListContainers(Docker& docker, std::string_view label,
                                                                std::string_view value, const Docker::Limit& limit) {
    const json::Value all = json::Parse(
        docker.Call("GET", "/containers/json?all=1&" + LabelFilter(fmt::format("{}={}", label, value)), limit));
    std::vector<std::pair<std::string, std::string>> found;
    for (const json::Value& container : all.as_array())
        found.emplace_back(std::string_view(container.at("Names").at(0).as_string()).substr(1),
                           container.at("Labels").at(kServerLabel).as_string());
    return found;
}

// Requested when either of the two is.
class AnyStop {
public:
    AnyStop(const std::stop_token& one, const std::stop_token& other)
        : one_(one, Request{source_}), other_(other, Request{source_}) {}
    std::stop_token Token() const { return source_.get_token(); }

private:
    struct Request {
        std::stop_source source;
        void operator()() { source.request_stop(); }
    };
    std::stop_source source_;
    const std::stop_callback<Request> one_;
    const std::stop_callback<Request> other_;
};

}  // namespace

std::string NetworkRange(const std::string& subnet) {
    const std::size_t slash = subnet.find('/');
    const std::uint32_t address = base::Ip2Long(subnet.substr(0, slash));
    unsigned bits = 0;
    if (slash == std::string::npos || address == 0 ||
        std::from_chars(&subnet[slash + 1], subnet.data() + subnet.size(), bits).ec != std::errc() || bits < 1 ||
        bits > 32)
        return subnet;
    const in_addr first{htonl(address & (~std::uint32_t(0) << (32 - bits)))};
    std::array<char, INET_ADDRSTRLEN> text{};
    ::inet_ntop(AF_INET, &first, text.data(), text.size());
    return fmt::format("{}/{}", text.data(), bits);
}

// One of the places for running containers.
class Containers::Place {
public:
    // Waits until one is free; not taken when stopped.
    Place(Containers& containers, const std::string& name, const std::stop_token& stop)
        : containers_(containers), name_(name) {
        std::unique_lock lock(containers_.mutex_);
        is_taken_ = containers_.changed_.wait(
            lock, stop, [this] { return containers_.running_.size() < containers_.max_running_; });
        if (is_taken_) containers_.running_.insert(name_);
    }
    ~Place() {
        if (!is_taken_) return;
        const std::lock_guard lock(containers_.mutex_);
        containers_.running_.erase(name_);
        containers_.changed_.notify_all();
    }
    Place(const Place&) = delete;

    bool IsTaken() const { return is_taken_; }

private:
    Containers& containers_;
    const std::string name_;
    bool is_taken_ = false;
};

// Leaves nothing of a container, however its run ends.
struct Containers::Removal {
    Containers& containers;
    const std::string& name;
    bool hasEnded = false;

    ~Removal() { containers.StopAndRemoveContainer(name, hasEnded); }
};

Containers::Containers(const config::CmdFlag& flag, std::filesystem::path folder, Processes& processes)
    : processes_(processes),
      folder_(std::move(folder)),
      host_folder_(HostFolder(flag, folder_)),
      subnet_(NetworkRange(flag.dockerSubnet)),
      max_memory_(flag.maxScriptMemory << 20),
      max_running_(static_cast<std::size_t>(std::max<std::int64_t>(flag.maxContainerParallel, 1))),
      server_(ServerMark(folder_)),
      tidying_(
          "remove containers", kTidyingPause, [this](const std::stop_token& stop) { RemoveLeftovers(stop); },
          base::PeriodicTask::FirstRun::AtOnce) {}

Ended Containers::Run(const ContainerJob& job, std::chrono::seconds time, const std::stop_token& stop) {
    const AnyStop any_stop(stop, processes_.End());
    const std::string name = ContainerName(job.name);
    const Place place(*this, name, any_stop.Token());
    if (!place.IsTaken() || any_stop.Token().stop_requested()) return {.why = Ended::Why::Stopped};
    const Docker::Limit limit{.deadline = Clock::now() + time, .stop = any_stop.Token()};
    if (time <= 0s) return {.why = Ended::Why::TimedOut};
    bool has_image = false;
    try {
        images_.Need(job.image, limit);
        has_image = true;
        return Supervise(job, name, limit);
    } catch (const base::Error&) {
        if (limit.stop.stop_requested()) return {.why = Ended::Why::Stopped};
        // A longer time limit of the script isn't what an engine without the image needs.
        if (has_image && limit.deadline <= Clock::now()) return {.why = Ended::Why::TimedOut};
        throw;
    }
}

Ended Containers::Supervise(const ContainerJob& job, const std::string& name, const Docker::Limit& limit) {
    processes_.EnsureReaper();
    const std::string path = "/containers/" + name;
    Removal removal{*this, name};
    Start(job, name, limit);
    if (!FollowLog(path, limit)) return {.why = Ended::Why::Excess, .excess = kTooMuchOutput};
    const auto status = static_cast<int>(docker_.Ask("POST", path + "/wait", limit, "/StatusCode").as_int64());
    removal.hasEnded = true;
    if (status != 0 && docker_.Ask("GET", path + "/json", Docker::Within(kLastCallLimit), "/State/OOMKilled").as_bool())
        return {.why = Ended::Why::Excess, .excess = TooMuchMemory(max_memory_)};
    Ended ended{.status = status << 8};
    auto log = ReadLog(path + "/logs?follow=0", Docker::Within(kLastCallLimit));
    if (!log) return {.why = Ended::Why::Excess, .excess = kTooMuchOutput};
    // Where it has failed, what it has printed before may tell why.
    if (ended.Succeeded()) ended.output = std::move(log->output);
    else ended.errors = std::move(log->text);
    // Podman doesn't always say that it was for its memory.
    if (status == kKilled)
        ended.errors += fmt::format("killed, as happens to what takes more than {} MiB of memory\n", max_memory_ >> 20);
    return ended;
}

// Lasts as long as the container runs. False once it has printed too much.
bool Containers::FollowLog(const std::string& path, const Docker::Limit& limit) {
    // Now and then Podman keeps a followed log open although the container has ended.
    std::stop_source ended;
    const std::jthread waiter([&](const std::stop_token& done) {
        try {
            const AnyStop any_stop(limit.stop, done);
            docker_.Call("POST", path + "/wait", {.deadline = limit.deadline, .stop = any_stop.Token()});
            ended.request_stop();
        } catch (const base::Error&) {
            // The caller asks again, and fails then.
        }
    });
    const AnyStop any_stop(limit.stop, ended.get_token());
    try {
        return ReadLog(path + "/logs?follow=1", {.deadline = limit.deadline, .stop = any_stop.Token()}).has_value();
    } catch (const base::Error&) {
        if (!ended.stop_requested()) throw;
        return true;
    }
}

std::optional<LogReader> Containers::ReadLog(const std::string& path, const Docker::Limit& limit) {
    LogReader log(Processes::kMaxOutput);
    bool fits = true;
    docker_.Read(path + "&stdout=1&stderr=1", limit, [&](std::string_view piece) { return fits = log.Read(piece); });
    return fits ? std::optional(std::move(log)) : std::nullopt;
}

void Containers::Start(const ContainerJob& job, const std::string& name, const Docker::Limit& limit) {
    const std::string network = "quenrift-" + (job.project.empty() ? "_" : job.project);
    EnsureNetwork(network, limit);

    json::Array variables;
    for (const auto& [variable, value] : job.variables) {
        const std::string text = variable + "=" + value;
        CheckArgument(text);
        variables.push_back(json::Value(text));
    }
    json::Array mounts;
    for (const std::filesystem::path& file : job.files)
        mounts.push_back(
            json::Object{{"Type", "bind"}, {"Source", HostPath(file)}, {"Target", file.native()}, {"ReadOnly", true}});
    // Else each run would compile the standard library anew.
    if (job.compiles) {
        mounts.push_back(json::Object{{"Type", "volume"}, {"Source", network}, {"Target", "/go-cache"}});
        variables.push_back("GOCACHE=/go-cache");
    }
    const json::Object container{
        {"Image", job.image},
        {"Cmd", json::ToValue(job.arguments)},
        {"Env", std::move(variables)},
        {"Tty", false},
        {"Labels", json::Object{{kFolderLabel, host_folder_.native()}, {kServerLabel, server_}}},
        {"HostConfig",
         json::Object{{"NetworkMode", network},
                      {"Mounts", std::move(mounts)},
                      {"RestartPolicy", json::Object{{"Name", "no"}}},
                      {"Memory", max_memory_},
                      {"MemorySwap", max_memory_},
                      {"PidsLimit", ResourceWatchdog::kMaxProcesses},
                      {"CpuPeriod", kPeriod},
                      {"CpuQuota", static_cast<std::int64_t>((job.compiles ? kCompilerShare : kScriptShare) *
                                                             static_cast<double>(kPeriod))}}},
        {"NetworkingConfig", json::Object{{"EndpointsConfig", json::Object{{network, json::Object()}}}}}};
    docker_.Call("POST", "/containers/create?name=" + name, limit, container);
    docker_.Call("POST", fmt::format("/containers/{}/start", name), limit);
}

// Engines refuse a range that overlaps another network's, and have only some thirty of their own to give.
void Containers::EnsureNetwork(const std::string& network, const Docker::Limit& limit) {
    const std::string path = "/networks/" + network;
    json::Object wanted{
        {"Name", network},
        {"CheckDuplicate", true},
        {"Labels", json::Object{{kFolderLabel, host_folder_.native()}}},
        {"IPAM", json::Object{{"Driver", "default"}, {"Config", json::Array{json::Object{{"Subnet", subnet_}}}}}}};
    for (int attempt = 0; !docker_.Try("GET", path, limit); ++attempt) {
        if (attempt == 1) wanted.erase("IPAM");
        if (attempt == 2)
            docker_.Call("POST",
                         "/networks/prune?" + LabelFilter(fmt::format("{}={}", kFolderLabel, host_folder_.native())),
                         limit);
        try {
            docker_.Call("POST", "/networks/create", limit, wanted);
            return;
        } catch (const base::Error&) {
            // Another run may have just made it.
            if (attempt == 2 && !docker_.Try("GET", path, limit)) throw;
        }
    }
}

std::string Containers::HostPath(const std::filesystem::path& file) const {
    return host_folder_ / file.lexically_relative(folder_);
}

void Containers::StopAndRemoveContainer(const std::string& name, bool has_ended) {
    const auto attempt = [&](const std::string& method, const std::string& action) {
        try {
            docker_.Try(method, fmt::format("/containers/{}{}", name, action),
                        Docker::Within(processes_.End().stop_requested() ? kShutdownCallLimit : kRemovalCallLimit));
        } catch (const std::exception& error) {
            base::log::Warning("can't remove the container {} now: {}", name, error.what());
        }
    };
    // The program has a second to tidy up.
    if (!has_ended) attempt("POST", "/stop?t=1");
    attempt("DELETE", kRemoveNow);
}

void Containers::RemoveLeftovers(const std::stop_token& stop) {
    Docker::Limit limit = Docker::Within(kLastCallLimit);
    limit.stop = stop;
    for (const auto& [name, server] : ListContainers(docker_, kFolderLabel, host_folder_.native(), limit)) {
        const bool is_running = [&, &name = name] {
            const std::lock_guard lock(mutex_);
            return running_.contains(name);
        }();
        if (server == server_ ? !is_running : HasServerGone(server)) StopAndRemoveContainer(name, false);
    }
}

void RemoveContainersOfServer() {
    const char* server = std::getenv(kServerVariable.data());
    if (!server) return;
    Docker docker;
    for (int round = 0; round < kReaperRounds; ++round) {
        if (round > 0) std::this_thread::sleep_for(kReaperPause);
        const Docker::Limit limit = Docker::Within(kLastCallLimit);
        for (const auto& [name, mark] : ListContainers(docker, kServerLabel, server, limit)) {
            try {
                docker.Try("DELETE", "/containers/" + name + kRemoveNow, limit);
            } catch (const base::Error&) {
                // The next round, or the next server, tries again.
            }
        }
    }
}

}  // namespace scripts
