#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/files/paths.h"
#include "http/client.h"

namespace chat {

// The files that people send to bots. They lie in the project's folder, under "<platform>/chat".
class ChatFiles {
public:
    ChatFiles(http::Client& client, const std::filesystem::path& server_folder)
        : client_(client), spaces_(server_folder / "space") {}

    // Fetches a file and keeps it under this name, or one like it if that is taken. Returns its path as nodes name it,
    // from the server's folder. Throws Refusal for an answer that isn't the file, and Error for one that is too large
    // and after ten minutes.
    std::string Download(const std::string& project, std::string_view platform, std::string_view name,
                         http::Outgoing request) const;

private:
    http::Client& client_;
    const base::Folder spaces_;
};

}  // namespace chat
