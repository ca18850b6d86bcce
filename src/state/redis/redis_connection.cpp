/*
 * Wraps one blocking hiredis connection and turns its error codes and error replies into
 * Unavailable. Append only fills the output buffer. Receive sends what is buffered and waits for
 * one reply, while Flush and ReceiveArrived split these steps for a caller that polls the socket
 * itself. Replies come in the order of the commands, so a caller of Receive must read one for each
 * command it appended.
 */
#include "state/redis/redis_connection.h"

#include <fcntl.h>
#include <hiredis/hiredis.h>
#include <poll.h>

#include <cerrno>
#include <charconv>

#include "state/unavailable.h"

namespace state {
namespace {

// The whole text must be a number from 1 to 65535: "0", "6379x" and "70000" all throw.
int Port(const std::string& text) {
    std::uint16_t port = 0;
    const auto read = std::from_chars(text.data(), text.data() + text.size(), port);
    if (read.ec != std::errc() || read.ptr != text.data() + text.size() || port == 0)
        throw Unavailable("redis: \"" + text + "\" is no port");
    return port;
}

// This copies a reply with its nested elements. A nil reply matches no type below and leaves every
// field at its default. An error inside an array makes the whole reply throw.
RedisReply Convert(const redisReply& reply) {
    // A server that is loading, full or read-only refuses commands, which is an outage like any other.
    if (reply.type == REDIS_REPLY_ERROR) throw Unavailable("redis: " + std::string(reply.str, reply.len));
    RedisReply converted;
    if (reply.type == REDIS_REPLY_INTEGER) converted.integer = reply.integer;
    if (reply.type == REDIS_REPLY_STRING || reply.type == REDIS_REPLY_STATUS)
        converted.text.emplace(reply.str, reply.len);
    if (reply.type == REDIS_REPLY_ARRAY)
        for (std::size_t at = 0; at < reply.elements; ++at) converted.elements.push_back(Convert(*reply.element[at]));
    return converted;
}

RedisReply ConvertAndFree(void* reply) {
    // The reply gets its owner first because Convert may throw, which would otherwise leak it.
    const std::unique_ptr<void, void (*)(void*)> owned(reply, freeReplyObject);
    return Convert(*static_cast<const redisReply*>(reply));
}

}  // namespace

RedisConnection::RedisConnection(const RedisAddress& address, std::chrono::seconds timeout)
    : context_(nullptr, redisFree) {
    const timeval time{.tv_sec = timeout.count(), .tv_usec = 0};
    context_.reset(redisConnectWithTimeout(address.host.c_str(), Port(address.port), time));
    // hiredis reports a failed connection in a context and returns null only when it can't
    // allocate one.
    if (!context_) throw std::bad_alloc();
    if (context_->err || redisSetTimeout(context_.get(), time) != REDIS_OK) Fail();
    // Programs that this process starts must not inherit the socket, or it would stay open in them
    // after it is closed here.
    fcntl(Socket(), F_SETFD, FD_CLOEXEC);
    if (!address.password.empty()) Call({"AUTH", address.password});
}

RedisReply RedisConnection::Call(const RedisCommand& command) {
    Append(command);
    return Receive();
}

void RedisConnection::Append(const RedisCommand& command) {
    std::vector<const char*> words;
    std::vector<std::size_t> lengths;
    // Words are passed with their lengths, so they may contain spaces and zero bytes.
    for (const std::string& word : command) {
        words.push_back(word.data());
        lengths.push_back(word.size());
    }
    if (redisAppendCommandArgv(context_.get(), static_cast<int>(words.size()), words.data(), lengths.data()) !=
        REDIS_OK)
        Fail();
}

void RedisConnection::Flush() {
    // One write may take only part of the buffer, so this repeats until hiredis reports it empty.
    for (int is_done = 0; !is_done;)
        if (redisBufferWrite(context_.get(), &is_done) != REDIS_OK) Fail();
}

RedisReply RedisConnection::Receive() {
    void* reply = nullptr;
    if (redisGetReply(context_.get(), &reply) != REDIS_OK) Fail();
    return ConvertAndFree(reply);
}

std::vector<RedisReply> RedisConnection::ReceiveArrived() {
    // The check comes first because reading from a socket without data would block until the
    // timeout.
    if (IsReadable() && redisBufferRead(context_.get()) != REDIS_OK) Fail();
    for (std::vector<RedisReply> replies;;) {
        void* reply = nullptr;
        if (redisGetReplyFromReader(context_.get(), &reply) != REDIS_OK) Fail();
        // A reply that has arrived only in part also gives null here. Its bytes stay in the reader
        // until a later call completes it.
        if (!reply) return replies;
        replies.push_back(ConvertAndFree(reply));
    }
}

bool RedisConnection::IsBroken() const { return context_->err != 0; }

int RedisConnection::Socket() const { return context_->fd; }

bool RedisConnection::IsReadable(std::chrono::milliseconds wait) const {
    pollfd socket{.fd = Socket(), .events = POLLIN};
    // A closed or failed socket also counts as readable, since poll reports it even when only
    // POLLIN is asked for.
    return poll(&socket, 1, static_cast<int>(wait.count())) > 0;
}

void RedisConnection::Fail() const {
    // errno still has to be that of the failed read or write, so nothing may run before this line
    // that could change it.
    const bool is_timeout = context_->err == REDIS_ERR_IO && errno == EAGAIN;
    throw Unavailable(std::string("redis: ") + (is_timeout ? "no answer in time" : context_->errstr));
}

}  // namespace state
