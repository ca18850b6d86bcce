/*
 * Removes a program's home once the folder it was made for is gone. Note records the pair as a
 * link named after the home, and a task that runs each minute lets RemoveLeft check those links.
 */
#include "scripts/member_homes.h"

#include "base/files/files.h"
#include "base/files/paths.h"

namespace scripts {
namespace {

namespace fs = std::filesystem;

// Other failures, such as a lack of rights, don't count as gone.
bool IsGone(const fs::path& path) {
    std::error_code unknown;
    return fs::status(path, unknown).type() == fs::file_type::not_found;
}

}  // namespace

MemberHomes::MemberHomes(const fs::path& server_folder)
    : space_(server_folder / "space"),
      homes_(server_folder / "scratch"),
      links_(homes_ / "@homes"),
      task_("remove left homes", std::chrono::minutes(1), [this](const std::stop_token&) { RemoveLeft(); }) {}

void MemberHomes::Note(const std::string& home, const fs::path& folder) const {
    base::MakeFolder(links_, 0700);
    std::error_code exists;
    // A link that exists already is kept, so noting a home again changes nothing.
    fs::create_symlink(folder, links_ / home, exists);
}

void MemberHomes::RemoveLeft() const {
    std::error_code missing;
    const fs::path space = fs::canonical(space_, missing);
    const base::Folder homes(homes_);
    for (const auto& link : homes.List(links_.filename()).value_or(std::vector<base::Folder::Entry>())) {
        const fs::path folder = fs::read_symlink(links_ / link.name, missing);
        // For space/p/chats/ann this is p/chats/ann, whose first part is the project.
        const auto inner = base::RestWithin(space, folder);
        // Without its project, the disk may only be away.
        if (!inner || inner->empty() || IsGone(space / *inner->begin()) || !IsGone(folder)) continue;
        // The home goes before its link: if the work stops in between, the link lets the next
        // round finish it.
        homes.RemoveAll(link.name);
        fs::remove(links_ / link.name, missing);
    }
}

}  // namespace scripts
