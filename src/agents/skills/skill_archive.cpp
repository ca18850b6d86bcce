/*
 * Unpacks a ZIP file held in memory into the folder of a skill. The entries are listed under
 * repaired names, a shared top folder is taken off, unusable paths are dropped, and a SKILL.md
 * must then be at the root before anything is written. The files go first to a temporary folder
 * inside the skill's own, where the front matter is checked, and are then moved to their places.
 * Each entry keeps its index in the archive, since names change on the way and no longer lead back
 * to it.
 */
#include "agents/skills/skill_archive.h"

#include <sys/stat.h>
#include <zip.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <memory>
#include <set>
#include <vector>

#include "agents/skills/front_matter.h"
#include "agents/skills/skills.h"
#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/reason.h"
#include "base/text/encoding.h"
#include "base/text/old_encodings.h"
#include "base/text/utf8.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

// In bytes, for all files of an archive together: Unpack gives each Read what the earlier files
// have left of it.
constexpr std::size_t kMaxUnpacked = 200 << 20;
constexpr zip_int64_t kMaxEntries = 10'000;

struct Entry {
    zip_uint64_t index;
    std::string name;  // with "/" at the end of a folder's
    mode_t mode;       // without permissions when the archive says nothing of them
};

class Archive {
public:
    // The source doesn't copy the bytes (the 0 tells libzip not to free them either), so `content`
    // must outlive the Archive. Once opened, the archive owns the source; when opening fails it is
    // still ours and has to be freed here.
    explicit Archive(std::string_view content) {
        zip_source_t* source = zip_source_buffer_create(content.data(), content.size(), 0, nullptr);
        if (!source) throw std::bad_alloc();
        archive_.reset(zip_open_from_source(source, ZIP_RDONLY, nullptr));
        if (archive_) return;
        zip_source_free(source);
        base::ThrowInternal("it is no ZIP file", base::OnPages("skills.damaged"));
    }

    // Without what some systems add of their own, and without links.
    std::vector<Entry> Entries() const {
        const zip_int64_t count = zip_get_num_entries(archive_.get(), 0);
        if (count > kMaxEntries) base::ThrowInternal("the archive has too many files");
        std::vector<Entry> entries;
        // Read for all entries at once, since the guess at an encoding needs them together.
        const std::vector<std::string> names = Names(static_cast<zip_uint64_t>(count));
        for (zip_uint64_t index = 0; index < names.size(); ++index) {
            Entry entry{index, names[index], ModeOf(index)};
            // Comes before the checks below, so that they and IsFolder need to know only one
            // separator.
            boost::replace_all(entry.name, "\\", "/");
            if (entry.name.starts_with("./")) entry.name.erase(0, 2);
            const bool is_foreign =
                entry.name.starts_with("__MACOSX/") || entry.name.find(".DS_Store") != std::string::npos;
            // A link's content in a ZIP file is the path it points to, so unpacking it would give
            // a file with that path as text. Where the mode is unknown it is 0, and the entry
            // counts as no link.
            if (!entry.name.empty() && !is_foreign && !S_ISLNK(entry.mode)) entries.push_back(std::move(entry));
        }
        return entries;
    }

    // The limit is checked after each piece of 64 KB and against what really came out, not against
    // the size the archive states. Memory use therefore stays near `max`, however far an entry
    // would expand.
    std::string Read(const Entry& entry, std::size_t max) const {
        const std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> file(zip_fopen_index(archive_.get(), entry.index, 0),
                                                                     zip_fclose);
        std::string content;
        char piece[64 << 10];
        for (;;) {
            // An entry that can't be opened takes the same way out as one that fails while being
            // read.
            const zip_int64_t size = file ? zip_fread(file.get(), piece, sizeof piece) : -1;
            if (size < 0) base::ThrowInternal(entry.name + " can't be unpacked");
            if (size == 0) return content;
            content.append(piece, static_cast<std::size_t>(size));
            if (content.size() > max) base::ThrowInternal("the archive unpacks to more than 200 MB");
        }
    }

private:
    // Old programs write them in the encoding of their country, without a word about it.
    std::vector<std::string> Names(zip_uint64_t count) const {
        std::vector<std::string> names;
        std::string undeclared;
        for (zip_uint64_t index = 0; index < count; ++index) {
            // Without the raw flag libzip would convert names that aren't marked as UTF-8 by its
            // own guess, and the original bytes would be lost for ours.
            const char* const name = zip_get_name(archive_.get(), index, ZIP_FL_ENC_RAW);
            names.emplace_back(name ? name : "");
            // One name is often too short to tell its encoding, so all that aren't UTF-8 are
            // gathered and judged as one text. The encoding found is then used for each of them,
            // while names in UTF-8 stay as they are.
            if (!base::IsUtf8(names.back())) undeclared.append(names.back()).append("\n");
        }
        if (undeclared.empty()) return names;
        const std::string encoding = base::LikelyReadings(undeclared, base::OldEncodings::Dos).front().encoding;
        for (std::string& name : names)
            if (!base::IsUtf8(name)) name = *base::Decode(name, encoding);
        return names;
    }

    // On Unix the upper 16 bits of the attributes are the st_mode: 0x81ED0000 gives 0100755, a
    // regular file with permissions 755. For other systems the result is 0, which Unpack turns
    // into 0644.
    mode_t ModeOf(zip_uint64_t index) const {
        zip_uint8_t system = 0;
        zip_uint32_t attributes = 0;
        zip_file_get_external_attributes(archive_.get(), index, 0, &system, &attributes);
        return system == ZIP_OPSYS_UNIX ? attributes >> 16 : 0;
    }

    // Discarding closes the archive without writing anything back.
    std::unique_ptr<zip_t, void (*)(zip_t*)> archive_{nullptr, zip_discard};
};

// Archives often hold one folder with everything in it.
void RemoveCommonFolder(std::vector<Entry>& entries) {
    if (entries.empty()) return;
    // "my-skill/SKILL.md" gives "my-skill/". A name without a slash gives "", as npos + 1 is 0,
    // and then nothing is removed. Only one level goes, and the folder's own entry is left with an
    // empty name, which IsNoPath drops later.
    const std::string common = entries[0].name.substr(0, entries[0].name.find('/') + 1);
    const auto lies_there = [&](const Entry& entry) { return entry.name.starts_with(common); };
    if (!common.empty() && std::ranges::all_of(entries, lies_there))
        for (Entry& entry : entries) entry.name.erase(0, common.size());
}

// Two dots count anywhere, so "v1..2.md" is dropped as well as "../a". The cast keeps the bytes of
// UTF-8 letters, negative where char is signed, from passing for control characters.
bool IsNoPath(const Entry& entry) {
    const auto is_control = [](char c) { return static_cast<unsigned char>(c) < ' ' || c == 0x7F; };
    return entry.name.empty() || entry.name.starts_with('/') || entry.name.find("..") != std::string::npos ||
           std::ranges::any_of(entry.name, is_control);
}

bool IsFolder(const Entry& entry) { return entry.name.ends_with('/'); }

// Being sets, they hold a path once even if the archive repeats it, and a folder comes before
// those inside it.
struct Paths {
    std::set<fs::path> folders;
    std::set<fs::path> files;
};

Paths Unpack(const Archive& archive, const std::vector<Entry>& entries, const base::Folder& folder) {
    Paths paths;
    std::size_t left = kMaxUnpacked;
    for (const Entry& entry : entries) {
        const fs::path path = fs::path(entry.name).lexically_normal();
        if (IsFolder(entry)) {
            // The normal form of "docs/" keeps its slash, so the parent path is "docs", the folder
            // itself.
            paths.folders.insert(path.parent_path());
            continue;
        }
        const std::string content = archive.Read(entry, left);
        left -= content.size();
        // Keeps only the permissions; the file type and the setuid, setgid and sticky bits are cut
        // off.
        const mode_t permissions = entry.mode & 0777;
        folder.Write(path, content, permissions ? permissions : 0644, base::File::Durable::Later);
        paths.folders.insert(path.parent_path());
        paths.files.insert(path);
    }
    folder.Sync();
    return paths;
}

// Changes nothing unless every file can take its place.
void MoveIn(const base::Folder& skill, const std::string& from, const Paths& paths) {
    for (const fs::path& path : paths.folders) skill.Make(path, 0755);
    // All files are checked before the first one moves, so a clash at the last can't leave the
    // skill half replaced.
    for (const fs::path& path : paths.files)
        if (skill.List(path)) base::ThrowInternal(path.native() + " is a folder of the skill that is there");
    for (const fs::path& path : paths.files) skill.Move(from / path, path);
}

}  // namespace

void UnzipSkill(std::string_view content, const base::Folder& skills, const std::string& name) {
    const Archive archive(content);
    std::vector<Entry> entries = archive.Entries();
    RemoveCommonFolder(entries);
    // Has to follow RemoveCommonFolder, which leaves an empty name for the common folder itself.
    std::erase_if(entries, IsNoPath);
    if (std::ranges::find(entries, kSkillFile, &Entry::name) == entries.end())
        base::ThrowInternal("SKILL.md file not found in zip", base::OnPages("skills.no_file"));

    const base::Folder skill = skills.Inner(name);
    // A name of its own for each call, so that two at the same time don't unpack into the same
    // folder.
    const std::string unpacked = ".unpacked-" + base::UUID();
    const auto clean_up = [&] {
        skill.RemoveAll(unpacked);
        // The skill's folder goes only when nothing is left in it, as after a failure with a new
        // skill. One that had files before keeps them.
        const auto rest = skills.List(name);
        if (rest && rest->empty()) skills.RemoveAll(name);
    };
    try {
        skill.Make("", 0755);
        const base::Folder folder = skill.Inner(unpacked);
        const Paths paths = Unpack(archive, entries, folder);
        // Checked on the unpacked copy, so a bad front matter is found while the files of the
        // present skill are still untouched.
        CheckSkillFrontMatter(folder.Read(kSkillFile).value().bytes);
        MoveIn(skill, unpacked, paths);
    } catch (const base::Error& error) {
        clean_up();
        base::ThrowInternal(error.what());
    }
    clean_up();
}

}  // namespace agents
