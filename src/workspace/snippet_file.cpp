/*
 * Reads and writes one snippet's file and keeps a small mark beside the server's data: the MD5 of
 * the bytes and their time in seconds. Later comparisons of the file with this mark tell an edit
 * from a file that is merely behind.
 */
#include "workspace/snippet_file.h"

#include <fmt/format.h>

#include <sstream>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/log/log.h"

namespace workspace {

std::int64_t Seconds(base::Time time) {
    return std::chrono::floor<std::chrono::seconds>(time).time_since_epoch().count();
}

// For "space/p/snippet/a.py" below the server's folder, `folder_` ends at "p" and `name_` is
// "snippet/a.py". The mark is named by the hash of the relative path, so it is still found after
// the whole folder moves.
SnippetFile::SnippetFile(const std::filesystem::path& server_folder, const std::filesystem::path& path)
    : folder_(path.parent_path().parent_path()),
      name_(path.parent_path().filename() / path.filename()),
      marks_(server_folder / "snippet_marks"),
      mark_name_(base::MD5(path.lexically_relative(server_folder).native())) {}

void SnippetFile::Write(const std::string& code) const {
    folder_.Write(name_, code, 0600);
    if (const auto written = Read()) Mark({code, written->changedAt});
}

// The file goes before its mark: one that can't be removed keeps the mark, by which `IsUntouched`
// still knows it.
void SnippetFile::Remove() const {
    try {
        folder_.Remove(name_);
        marks_.Remove(mark_name_);
    } catch (const base::Error& error) {
        base::log::Warning("{}: {}", error.what(), error.Cause());
    }
}

void SnippetFile::Mark(const Content& content) const {
    marks_.Write(mark_name_, fmt::format("{} {}\n", base::MD5(content.bytes), Seconds(content.changedAt)), 0600);
}

bool SnippetFile::IsMarked(const Content& content) const {
    const auto mark = ReadMark();
    return mark && mark->md5 == base::MD5(content.bytes);
}

std::optional<bool> SnippetFile::IsEdited(const Content& content) const {
    const auto mark = ReadMark();
    if (!mark) return std::nullopt;
    // With a mark at 100, other bytes count as an edit from 101 on, not at 100.
    return mark->md5 != base::MD5(content.bytes) && Seconds(content.changedAt) > mark->changedAt;
}

bool SnippetFile::IsUntouched(const Content& content) const {
    const auto mark = ReadMark();
    return mark && mark->md5 == base::MD5(content.bytes) && Seconds(content.changedAt) == mark->changedAt;
}

std::optional<SnippetFile::Marked> SnippetFile::ReadMark() const {
    const auto text = marks_.Read(mark_name_);
    Marked mark;
    if (text && std::istringstream(text->bytes) >> mark.md5 >> mark.changedAt) return mark;
    return std::nullopt;
}

}  // namespace workspace
