#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace server {

// Lets the process go on as the program that lies in its folder by then, with the same arguments, variables and number.
// Make it before anything changes those.
class Restart {
public:
    explicit Restart(char** arguments);

    // Ends the process with code 1 when there is nothing to start.
    [[noreturn]] void Now() const;

private:
    const std::filesystem::path program_;
    const std::filesystem::path launched_in_;
    std::vector<std::string> arguments_;
    std::vector<std::string> variables_;
};

}  // namespace server
