/*
 * Runs a script in the shell of another machine over SSH, with a session that doesn't block.
 * RunScript logs in, asks for the shell's name and then runs the script, over a second connection
 * if the first is no longer open. Connecting, signing in and opening channels go through Repeat,
 * and the exchange with a running shell goes through Talk; both call CheckLink again and again,
 * which throws on a stop, a passed deadline or a silent server. Shell collects what the library's
 * callbacks report about one channel. LogIn must come before ShellName and Run.
 */
#include "nodes/ssh/remote_script.h"

#include <fmt/format.h>
#include <libssh/callbacks.h>
#include <libssh/libssh.h>
#include <libssh/server.h>
#include <poll.h>

#include <algorithm>
#include <chrono>
#include <iterator>
#include <memory>
#include <optional>

#include "base/reason.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "http/client/client.h"
#include "scripts/runner.h"
#include "workspace/host_keys.h"

namespace nodes::ssh {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Bounds the log-in as a whole, not each of its steps, and separately the question for the shell's
// name.
constexpr auto kLogInLimit = 15s;
// A server that is alive answers these questions, so that a silent one is noticed.
constexpr auto kKeepAlive = 10s;
// Has to be well above kKeepAlive: with a question about every 10 seconds, some three of them go
// unanswered before the connection is given up.
constexpr auto kMaxSilence = 40s;
// How long to wait for output that the shell has left with other programs.
constexpr auto kDrainQuiet = 500ms;
// Counts from the shell's exit, and ends the wait even if another program goes on printing.
constexpr auto kDrainLimit = 10s;

constexpr int kTick = 100;  // milliseconds between two looks at the stop token

// Owns one SSH session. A Shell uses a channel of that session and so has to be destroyed first,
// as the local ones in ShellName and Run are.
class Connection {
public:
    // Only sets options; nothing goes over the network before LogIn.
    Connection(const Account& account, const std::stop_token& stop)
        : stop_(stop), address_(fmt::format("{}:{}", account.host, account.port)) {
        // The library reads the port through a pointer to an int, so the address of the 64-bit
        // field wouldn't do.
        const int port = static_cast<int>(account.port);
        const bool no = false;
        // Keeps the OpenSSH configuration files of the server's own user and system from changing
        // the options set here.
        Set(SSH_OPTIONS_PROCESS_CONFIG, &no);
        if (::ssh_options_set(Session(), SSH_OPTIONS_HOST, account.host.c_str()) != SSH_OK)
            FailToConnect(fmt::format("\"{}\" is no machine's name or address", account.host));
        Set(SSH_OPTIONS_PORT, &port);
        Set(SSH_OPTIONS_USER, account.user.c_str());
        ::ssh_set_counters(Session(), &sent_, &received_);
        ::ssh_set_blocking(Session(), 0);
    }
    ~Connection() { ::ssh_disconnect(Session()); }
    Connection(const Connection&) = delete;

    // The host key is checked before the password or private key is used, so neither is offered to
    // a machine that shows a changed key.
    void LogIn(const Account& account, workspace::HostKeys& host_keys) {
        deadline_ = Clock::now() + kLogInLimit;
        // The key that is recorded decides which of its keys the server shows.
        Set(SSH_OPTIONS_KNOWNHOSTS, host_keys.File().c_str());
        // Leaves the workspace's own file as the only list of known hosts; the system's list has
        // no say.
        Set(SSH_OPTIONS_GLOBAL_KNOWNHOSTS, "/dev/null");
        if (Repeat(SSH_AGAIN, [&] { return ::ssh_connect(Session()); }) != SSH_OK)
            FailToConnect(fmt::format("can't connect to {}: {}", address_, Words()));
        CheckHostKey(host_keys);
        // Only one way is tried: with a private key, the password merely opens that key and is not
        // offered to the server when the key is refused.
        if (!(account.privateKey.empty() ? HasPassword(account) : HasKey(account)))
            base::ThrowInternal(fmt::format("{} refuses the user, the password or the key: {}", address_, Words()),
                                base::Because("ssh_login").At("cred"));
        // A script may run for long, so from here on only silence counts.
        deadline_.reset();
    }

    // Whether the server would open another channel.
    bool IsOpen() const { return ::ssh_is_connected(Session()); }

    // The program that reads the account's commands, such as "bash"; "" when the server doesn't say.
    std::string ShellName();
    Ended Run(std::string_view input);

private:
    struct Free {
        void operator()(ssh_session session) const { ::ssh_free(session); }
    };

    ssh_session Session() const { return session_.get(); }
    std::string Words() const { return base::ToUtf8(::ssh_get_error(Session())); }

    void Set(ssh_options_e option, const void* value) {
        if (::ssh_options_set(Session(), option, value) != SSH_OK) base::ThrowInternal(Words(), {});
    }

    [[noreturn]] static void FailToConnect(const std::string& text) {
        base::ThrowInternal(text, base::Because("no_connection").Quoting(text));
    }

    // An unknown server's key is accepted at first contact and recorded; afterwards, a different
    // key is refused.
    void CheckHostKey(workspace::HostKeys& host_keys) {
        const auto is_new = [](ssh_known_hosts_e found) {
            return found == SSH_KNOWN_HOSTS_UNKNOWN || found == SSH_KNOWN_HOSTS_NOT_FOUND;
        };
        ssh_known_hosts_e found = ::ssh_session_is_known_server(Session());
        if (is_new(found)) {
            // Another run may record the same server between the first look and the lock. So the
            // file is read again under the lock, and if the key is there by now, the check for
            // SSH_KNOWN_HOSTS_OK below accepts it without a second entry.
            const state::LockHandle held = host_keys.Lock(stop_);
            found = ::ssh_session_is_known_server(Session());
            char* line = nullptr;
            if (held && is_new(found) && ::ssh_session_export_known_hosts_entry(Session(), &line) == SSH_OK) {
                // The library has allocated the line, and its own function must free it, even if
                // Add throws.
                const std::unique_ptr<char, void (*)(char*)> owner(line, ::ssh_string_free_char);
                host_keys.Add(line);
                return;
            }
        }
        if (found == SSH_KNOWN_HOSTS_OK) return;
        // A run that is stopped while it waits for the lock gets here too, and must be reported as
        // canceled, not as a changed key.
        CheckStop();
        base::ThrowInternal(fmt::format("{} shows another host key than before", address_),
                            base::Because("ssh_host_key").With("address", address_).With("file", host_keys.File()));
    }

    bool HasPassword(const Account& account) {
        // Anything but full success counts as a refusal, including SSH_AUTH_PARTIAL, with which a
        // server asks for a second method.
        return Repeat(SSH_AUTH_AGAIN, [&] {
                   return ::ssh_userauth_password(Session(), nullptr, account.password.c_str());
               }) == SSH_AUTH_SUCCESS;
    }

    bool HasKey(const Account& account) {
        ssh_key key = nullptr;
        if (::ssh_pki_import_privkey_base64(account.privateKey.c_str(), account.password.c_str(), nullptr, nullptr,
                                            &key) != SSH_OK)
            base::ThrowInternal("the private key can't be read, or its password is wrong",
                                base::Because("ssh_key").At("cred"));
        // Each repeated attempt uses the key, so it has to live until Repeat has returned.
        const std::unique_ptr<ssh_key_struct, void (*)(ssh_key)> owner(key, ::ssh_key_free);
        return Repeat(SSH_AUTH_AGAIN, [&] { return ::ssh_userauth_publickey(Session(), nullptr, key); }) ==
               SSH_AUTH_SUCCESS;
    }

    void CheckStop() const {
        if (stop_.stop_requested()) base::ThrowInternal(std::string(scripts::kCanceled), {});
    }

    // Throws Error once the run is stopped, or the server has been silent for too long.
    void CheckLink() {
        CheckStop();
        const auto now = Clock::now();
        if (deadline_ && now > *deadline_)
            FailToConnect(fmt::format("{} hasn't answered within {} seconds", address_, kLogInLimit.count()));
        // Whatever bytes arrive, even the answer to a keep-alive, prove that the server is alive,
        // and also put off the next question.
        if (received_.in_bytes != heard_bytes_) {
            heard_bytes_ = received_.in_bytes;
            heard_ = asked_ = now;
        } else if (!deadline_ && now > heard_ + kMaxSilence) {
            // If the last byte came at second 0, questions go out shortly after seconds 10, 20 and
            // 30, and after second 40 this throws. While a deadline is set, it alone decides.
            FailToConnect(fmt::format("{} has fallen silent", address_));
        } else if (!deadline_ && now > asked_ + kKeepAlive) {
            asked_ = now;
            ::ssh_send_keepalive(Session());
        }
    }

    // Shell is defined only after this class; the word "struct" declares its name in the
    // surrounding namespace.
    void Talk(struct Shell& shell, std::string_view input);

    // Waits a moment for the server.
    void Wait() {
        CheckLink();
        const int flags = ::ssh_get_poll_flags(Session());
        pollfd socket{::ssh_get_fd(Session()), POLLIN, 0};
        // A socket can nearly always be written to. Asking for that without pending data would
        // make poll return at once and the loops spin.
        if (flags & SSH_WRITE_PENDING) socket.events |= POLLOUT;
        ::poll(&socket, 1, kTick);
    }

    // Repeats a call that returns `again` while it waits for the server.
    template <class Call>
    int Repeat(int again, const Call& call) {
        // Has no limit of its own: it ends with another result or with an exception from
        // CheckLink, which Wait calls before each pause.
        for (;;) {
            const int result = call();
            if (result != again) return result;
            Wait();
        }
    }

    const std::stop_token stop_;
    const std::string address_;
    ssh_counter_struct sent_{};
    ssh_counter_struct received_{};
    // The counter's value when CheckLink last saw it change.
    std::uint64_t heard_bytes_ = 0;
    Clock::time_point heard_ = Clock::now();
    Clock::time_point asked_ = heard_;
    std::optional<Clock::time_point> deadline_;
    // Declared last and therefore freed first, as the session holds pointers to the two counters
    // above.
    const std::unique_ptr<ssh_session_struct, Free> session_{::ssh_new()};
};

// What the library tells of a shell while it works. Its own buffers would be slow with much output.
struct Shell {
    // The library keeps the address of this object and of its callbacks, so a Shell must stay
    // where it is and can't be copied.
    explicit Shell(ssh_session session) : channel(::ssh_channel_new(session)), event(::ssh_event_new()) {
        callbacks.userdata = this;
        callbacks.channel_data_function = [](ssh_session, ssh_channel, void* data, std::uint32_t size, int is_errors,
                                             void* shell) {
            static_cast<Shell*>(shell)->Add({static_cast<const char*>(data), size}, is_errors);
            // Tells the library that all bytes are taken; it would keep the others and offer them
            // again.
            return static_cast<int>(size);
        };
        callbacks.channel_exit_status_function = [](ssh_session, ssh_channel, int status, void* shell) {
            static_cast<Shell*>(shell)->End(status ? fmt::format("exit status {}", status) : "");
        };
        callbacks.channel_exit_signal_function = [](ssh_session, ssh_channel, const char* signal, int, const char*,
                                                    const char*, void* shell) {
            static_cast<Shell*>(shell)->End(fmt::format("signal: {}", signal));
        };
        // Records the size of the struct, by which the library knows which callbacks it may look
        // for.
        ssh_callbacks_init(&callbacks);
        ::ssh_set_channel_callbacks(channel, &callbacks);
        ::ssh_event_add_session(event, session);
    }
    ~Shell() {
        ::ssh_event_free(event);
        ::ssh_channel_free(channel);
    }
    Shell(const Shell&) = delete;

    // The limit holds for output and errors separately. A piece that would exceed it is dropped
    // whole, and so is everything after it; Talk throws once the callback has returned.
    void Add(std::string_view piece, bool is_errors) {
        std::string& text = is_errors ? ended.errors : ended.output;
        isTooMuch = isTooMuch || text.size() + piece.size() > http::kMaxAnswerBytes;
        if (!isTooMuch) text += piece;
        heard = Clock::now();
    }
    // Setting heard as well makes the quiet period begin at the exit, not at the last output
    // before it.
    void End(std::string failure) {
        ended.failure = std::move(failure);
        exited = heard = Clock::now();
    }
    // Other programs may keep the channel open after the shell.
    bool IsDone() const {
        // If the shell ends at second 0 and another program prints at 0.3, this is true after 0.8.
        // If that program prints five times a second, it is true after 10. Before the exit, only a
        // closed channel ends the wait.
        const auto now = Clock::now();
        return ::ssh_channel_is_closed(channel) ||
               (exited && (now > heard + kDrainQuiet || now > *exited + kDrainLimit));
    }

    ssh_channel channel;
    ssh_event event;
    ssh_channel_callbacks_struct callbacks{};
    Ended ended;
    bool isTooMuch = false;
    // Stays empty until the server reports a status or a signal, by which Run tells a finished
    // shell from a broken connection.
    std::optional<Clock::time_point> exited;
    Clock::time_point heard;
};

std::string Connection::ShellName() {
    Shell shell(Session());
    deadline_ = Clock::now() + kLogInLimit;
    if (Repeat(SSH_AGAIN, [&] { return ::ssh_channel_open_session(shell.channel); }) != SSH_OK ||
        Repeat(SSH_AGAIN, [&] { return ::ssh_channel_request_exec(shell.channel, "echo $SHELL"); }) != SSH_OK)
        return {};
    // Without input, Talk sends the end of input in its first round.
    Talk(shell, {});
    deadline_.reset();
    const std::string_view path = base::Trim(shell.ended.output);
    // "/bin/bash" gives "bash". Without a slash, rfind returns npos, and npos + 1 wraps round to
    // 0, so the whole text stays.
    return std::string(path.substr(path.rfind('/') + 1));
}

Ended Connection::Run(std::string_view input) {
    Shell shell(Session());
    if (Repeat(SSH_AGAIN, [&] { return ::ssh_channel_open_session(shell.channel); }) != SSH_OK ||
        Repeat(SSH_AGAIN, [&] { return ::ssh_channel_request_shell(shell.channel); }) != SSH_OK)
        FailToConnect(fmt::format("{} gives no shell: {}", address_, Words()));
    Talk(shell, input);
    // The channel has closed without a word about the shell's end. What was printed may be
    // incomplete, so it isn't returned as a result.
    if (!shell.exited) FailToConnect(fmt::format("the connection to {} has broken: {}", address_, Words()));
    return std::move(shell.ended);
}

// Until the other side has ended.
void Connection::Talk(Shell& shell, std::string_view input) {
    try {
        bool is_sent = false;
        while (!shell.IsDone()) {
            // Sends no more than the server's window has room for: with 100 bytes left and room
            // for 32, 68 wait for a later round. Output is read in between, so neither side blocks
            // the other.
            const auto room = std::min<std::size_t>(::ssh_channel_window_size(shell.channel), input.size());
            const int count = room ? ::ssh_channel_write(shell.channel, input.data(), room) : 0;
            if (count > 0) input.remove_prefix(count);
            // Without the end of input, a shell would wait for more commands after the last one.
            // It is sent once, and tried again if that fails.
            if (input.empty() && !is_sent) is_sent = ::ssh_channel_send_eof(shell.channel) == SSH_OK;
            ::ssh_event_dopoll(shell.event, kTick);
            CheckLink();
            if (shell.isTooMuch)
                base::ThrowInternal(fmt::format("the script has printed more than {} MiB", http::kMaxAnswerBytes >> 20),
                                    {});
        }
    } catch (...) {
        // Else the script would go on without us. Some servers don't allow this.
        ::ssh_channel_request_send_signal(shell.channel, "TERM");
        ::ssh_blocking_flush(Session(), 1000);
        throw;
    }
}

// Compares whole names, so "fish", "tcsh" and the empty name of an unknown shell all give false.
bool IsLikeSh(std::string_view shell) {
    static constexpr std::string_view kKnown[] = {"sh",    "bash", "dash", "ash",    "ksh",
                                                  "ksh93", "mksh", "zsh",  "busybox"};
    return std::ranges::find(kKnown, shell) != std::end(kKnown);
}

}  // namespace

Ended RunScript(const Account& account, const Script& script, workspace::HostKeys& host_keys,
                const std::stop_token& stop) {
    // An optional, so that emplace can destroy and thereby disconnect the first connection before
    // it makes the second.
    std::optional<Connection> connection(std::in_place, account, stop);
    connection->LogIn(account, host_keys);
    const std::string shell = connection->ShellName();
    // An unknown shell is let through here, even with values in the script.
    if (script.holdsValues && !shell.empty() && !IsLikeSh(shell))
        base::ThrowInternal(
            fmt::format("the shell there is {}, which can't read inserted values: use one like sh", shell),
            base::Because("ssh_shell").At("script").With("shell", shell));
    if (!connection->IsOpen()) {
        // Some devices take one command for each connection.
        connection.emplace(account, stop);
        connection->LogIn(account, host_keys);
    }
    // Braces and redirection are sh's syntax, so other and unknown shells get the bare text. For
    // the rest, "ls" is sent as "{ :", "ls" and "} </dev/null" on three lines; the ":" keeps the
    // group valid when the script is empty or holds only comments.
    if (!IsLikeSh(shell)) return connection->Run(script.text + "\n");
    // The shell reads the whole script before it begins. A program that reads its input would else take the rest away.
    return connection->Run("{ :\n" + script.text + "\n} </dev/null\n");
}

}  // namespace nodes::ssh
