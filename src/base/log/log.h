#pragma once

#include <fmt/format.h>

#include <string>
#include <string_view>

// The process-wide log. Lines read "[INFO]: 2026-03-02/09:05:07 - message"; line breaks in a message are escaped, so
// that nobody can forge a line. One background thread writes to the file and to standard output; when it can't keep
// up, lines are dropped and counted. A refusal, warning or failure that comes again and again is written once a second,
// with its number. Never pass a password, token, key or secret.
namespace base::log {

enum class Level { Debug, Info, Refusal, Warning, Error };

struct Settings {
    std::string file;  // empty: standard error only
    bool debug = false;
};

// Until Open is called, lines from level info up go straight to standard error.
void Open(const Settings& settings);
// Writes what is queued and stops the background thread; later lines go to standard error.
void Close();

bool Enabled(Level level);
void Write(Level level, std::string_view message);

template <class... Args>
void Debug(fmt::format_string<Args...> format, Args&&... args) {
    if (Enabled(Level::Debug)) Write(Level::Debug, fmt::format(format, std::forward<Args>(args)...));
}
template <class... Args>
void Info(fmt::format_string<Args...> format, Args&&... args) {
    if (Enabled(Level::Info)) Write(Level::Info, fmt::format(format, std::forward<Args>(args)...));
}
// An info that others can cause thousands of times a second.
template <class... Args>
void Refusal(fmt::format_string<Args...> format, Args&&... args) {
    Write(Level::Refusal, fmt::format(format, std::forward<Args>(args)...));
}
template <class... Args>
void Warning(fmt::format_string<Args...> format, Args&&... args) {
    Write(Level::Warning, fmt::format(format, std::forward<Args>(args)...));
}
template <class... Args>
void Error(fmt::format_string<Args...> format, Args&&... args) {
    Write(Level::Error, fmt::format(format, std::forward<Args>(args)...));
}

}  // namespace base::log
