#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

// Pictures that an agent has made or found. A chat shows those whose paths its texts mention.
namespace agents {

struct ImageRef {
    std::string path;    // relative to the project's folder where it lies in that, else the whole path
    std::string name;    // the file's own
    std::string copy;    // the uid of the AgentPicture that keeps it
    bool after = false;  // the answer mentions it, and not only a tool's output

    static constexpr std::string_view kJsonOptional[] = {"copy", "after"};
};
BOOST_DESCRIBE_STRUCT(ImageRef, (), (path, name, copy, after))

// Where such files may lie.
struct ImageRoots {
    std::filesystem::path project;            // the project's folder
    std::vector<std::filesystem::path> more;  // folders in which agents work, as whole paths without links

    // Those that exist, without links. An agent's own folder comes first: the paths that it names begin there.
    std::vector<std::filesystem::path> Resolved() const;
};

// The pictures of one run, each of them once.
class ImageGallery {
public:
    using Announce = std::function<void(const ImageRef&)>;
    ImageGallery(ImageRoots roots, Announce announce) : roots_(std::move(roots)), announce_(std::move(announce)) {}

    // Announces what the text mentions and keeps it for the next message.
    void Collect(std::string_view text, bool after);
    bool HasPending() const { return !pending_.empty(); }
    json::Array TakePending();
    // Gives each picture, as it is now, with its copy's uid. Leaves out those that are gone.
    void ReadAll(const std::function<void(const std::string& copy, const std::string& src)>& take) const;

private:
    const ImageRoots roots_;
    const Announce announce_;
    std::map<std::filesystem::path, std::string> seen_;  // the copies' uids
    std::vector<ImageRef> pending_;
};

struct ImageData {
    std::string src;  // a data URL
    std::string name;
};
// Reads one for a browser. Throws Error when the path leads to none within the roots.
ImageData ReadImage(const ImageRoots& roots, std::string_view path);

}  // namespace agents
