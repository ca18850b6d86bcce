#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "http/bodies/body_budget.h"
#include "http/bodies/compress.h"
#include "http/pipe.h"
#include "http/server.h"

namespace http {

class Connection;
class Network;

// State that the server's threads share, and that handlers can still reach after the server is destroyed.
class Core {
public:
    Core(Settings settings, base::Workers& workers, Handler handler)
        : settings(std::move(settings)), workers(workers), handler_(std::move(handler)) {}

    // Runs the handler on this thread, unless the server has ended.
    void Run(const std::shared_ptr<Answer::Channel>& channel) { Run(channel, handler_); }
    // The same for the question whether somebody takes the request's body. Only an answer with status 404 denies it.
    void AskWhoTakes(const std::shared_ptr<Answer::Channel>& channel);
    // Returns when no handler runs any more; none begins afterwards.
    void EndHandlers();

    const Settings settings;
    BodyBudget bodyBudget{settings.bodyBudget};
    base::Workers& workers;  // only while the server lives

private:
    void Run(const std::shared_ptr<Answer::Channel>& channel, const Handler& handler);

    const Handler handler_;
    std::atomic<int> running_{0};
    std::atomic<bool> ended_{false};
};

// Passes answers from any thread to the connections of one network thread. It outlives those connections.
class Outbox {
public:
    Outbox(std::shared_ptr<Core> core, Network& network) : core(std::move(core)), network_(&network) {}

    // Tells the channel's connection that there is something to send.
    void Push(std::shared_ptr<Answer::Channel> channel);
    std::vector<std::shared_ptr<Answer::Channel>> TakeAll();
    // Later pushes are discarded.
    void Close();
    // Runs the job on a worker thread, or here when the server has ended.
    void RunLater(std::function<void()> job);

    const std::shared_ptr<Core> core;

private:
    std::mutex mutex_;
    std::vector<std::shared_ptr<Answer::Channel>> news_;
    Network* network_;
};

// One request and its answer, shared by the handler's side and the connection.
class Answer::Channel final : public Answer::Receiver, public std::enable_shared_from_this<Channel> {
public:
    Channel(std::shared_ptr<Outbox> outbox, Connection& connection, Request incoming, BodyBudget::Share share);

    void Send(Response answer) override;
    std::unique_ptr<Stream> Begin(Response head) override;
    bool HasLeft() const override { return hasLeft; }
    // Sends Settings::lost if nothing was sent.
    void Release() noexcept override;
    // Called when the client has disconnected.
    void Break();
    // Puts the next piece of the response's file into the pipe. Runs on a worker thread, since disks may be slow.
    void ReadFile(std::uint64_t offset);

    Request request;          // until the handler takes it
    const std::string title;  // for the log
    const std::shared_ptr<Outbox> outbox;
    Connection* connection;  // only for its network thread; null once the client has gone
    Response response;       // written before the connection is told
    std::shared_ptr<Pipe> pipe;
    std::atomic<bool> hasLeft{false};  // set by the network thread

private:
    // True for the first answer only, which gives the body's share back to the budget.
    bool ClaimAnswer();

    BodyBudget::Share share_;
    const Encoding encoding_;
    std::atomic<bool> answered_{false};
};

}  // namespace http
