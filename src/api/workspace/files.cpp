/*
 * Answers the requests with which a project's files are listed, read, saved and deleted. A path
 * from the request goes to ProjectFiles along with the caller's project, mostly inside WithCode,
 * which puts a bare code in place of an error's own words. /file/detail and /file/download both
 * read through Open, where callers who may not write are kept from secret files. /file/update and
 * /file/upload both end in Save, which writes, reports the change to usage_ and answers with the
 * new time, size and version. The handlers hold `this`, so a FileApi must outlive the routes it
 * registers.
 */
#include "api/workspace/files.h"

#include <algorithm>

#include "accounts/projects/usage.h"
#include "agents/goal/goal_folder.h"
#include "api/frame/file_response.h"
#include "api/frame/routes.h"
#include "api/frame/sent_file.h"
#include "base/crypto/crypto.h"
#include "base/desktop.h"
#include "base/files/image.h"
#include "base/reason.h"
#include "base/text/encoding.h"
#include "chat/bots/bots.h"
#include "workspace/files/project_files.h"
#include "workspace/files/uploads.h"

namespace api {

namespace {

using base::codes::kIllegalParams;
using base::codes::kInternal;
using base::codes::kInvalidParams;
using base::codes::kPermissionDenied;
using workspace::ProjectFiles;
using workspace::WithoutSlashes;

struct Directory {
    std::string dir;
};
BOOST_DESCRIBE_STRUCT(Directory, (), (dir))

struct Key {
    std::string key;
};
BOOST_DESCRIBE_STRUCT(Key, (), (key))

struct Keys {
    std::vector<std::string> keyList;
};
BOOST_DESCRIBE_STRUCT(Keys, (), (keyList))

struct NewContent {
    std::string filename;
    // The whole path in the project. Its last part must equal `filename`, or /file/update refuses
    // the request.
    std::string key;
    std::string content;
    bool create = false;
    std::string version;  // of the file that this replaces; "" for any
};
BOOST_DESCRIBE_STRUCT(NewContent, (), (filename, key, content, create, version))

struct ListItem {
    std::string title;
    std::string key;
    std::int64_t size = 0;
    std::string modTime;  // by the server's clock
    base::Time updateAt;
    bool selected = false;
    bool folder = false;
    bool expanded = false;
    std::vector<std::string> children;  // a list shows one level
    bool isProtected = false;

    static constexpr json::KeyName kJsonNames[] = {{"children", "Children"}, {"isProtected", "protected"}};
};
BOOST_DESCRIBE_STRUCT(ListItem, (),
                      (title, key, size, modTime, updateAt, selected, folder, expanded, children, isProtected))

struct FileContent {
    std::string content;
    std::string encoding;  // of a text that isn't stored in UTF-8
    std::string modTime;
    // Counts the stored bytes, not the length of `content`, which may be Base64 or decoded text.
    std::int64_t size = 0;
    std::string version;

    static constexpr std::string_view kJsonOptional[] = {"encoding"};
};
BOOST_DESCRIBE_STRUCT(FileContent, (), (content, encoding, modTime, size, version))

struct Written {
    std::string modTime;
    std::int64_t size = 0;
    std::string version;
};
BOOST_DESCRIBE_STRUCT(Written, (), (modTime, size, version))

// "" for a text in UTF-8, and for what can't be a text.
std::string OtherEncodingOf(std::string_view bytes) {
    // The cast matters where char is signed: the byte 0xC3 would be -61 there, less than ' ', and
    // accented UTF-8 text would count as having controls.
    const auto is_control = [](char c) {
        return static_cast<unsigned char>(c) < ' ' &&
               std::string_view("\t\n\v\f\r\x1B").find(c) == std::string_view::npos;
    };
    const bool has_controls = std::ranges::any_of(bytes, is_control);
    // UTF-16 text is full of zero bytes ("A" is 41 00), so controls alone don't rule out a text. A
    // byte order mark at the start, in either order, lets such bytes go on to EncodingOf.
    if (has_controls && !bytes.starts_with("\xFF\xFE") && !bytes.starts_with("\xFE\xFF")) return {};
    const std::string encoding = base::EncodingOf(bytes);
    return encoding == "utf-8" ? std::string() : encoding;
}

// Callers learn only this code: the error's own words name folders of the server.
template <class Work>
auto WithCode(std::string_view code, const Work& work) {
    try {
        return work();
    } catch (const base::Error& error) {
        const std::string cause = std::string(error.what()) + ": " + error.Cause();
        // A missing file keeps the caller's chosen code too, but gets words that the pages can
        // show. Exceptions that aren't a base::Error pass through unchanged.
        if (error.Code() == base::codes::kNotExist)
            throw base::Failure(code, std::string(code), base::OnPages("error.not_exist"), cause);
        throw base::Error(code, std::string(code), cause);
    }
}

}  // namespace

void FileApi::Register(Routes& routes) {
    routes.Post("/file/list", Right::Read, [this](const Caller& caller, const Directory& request) {
        const std::string folder(WithoutSlashes(request.dir));
        const auto entries = WithCode(kIllegalParams, [&] { return files_.GetFileList(caller.project, folder); });
        std::vector<ListItem> list;
        for (const auto& entry : entries.first) {
            // At the top of the project the key is the bare name, without a leading slash: "a.txt"
            // there, but "docs/a.txt" in the folder "docs".
            const std::string key = folder.empty() ? entry.name : folder + "/" + entry.name;
            list.push_back({.title = entry.name,
                            .key = key,
                            .size = entry.size,
                            .modTime = base::SecondsText(entry.changedAt),
                            .updateAt = entry.changedAt,
                            .folder = entry.isFolder,
                            .isProtected = IsProtected(key)});
        }
        return List(static_cast<std::int64_t>(entries.total), list);
    });

    routes.Post("/file/detail", Right::Read, [this](const Caller& caller, const Key& request) {
        const auto file = Open(caller, request.key);
        // Tested on the size that Open found, before Read, so that a huge file isn't loaded just
        // to be refused.
        if (file.size > ProjectFiles::kMaxText) throw base::Error(kPermissionDenied);
        std::string bytes = WithCode(kPermissionDenied, [&] { return file.Read(); });
        // Size and version are taken here because `bytes` is rewritten below. An image of 3 bytes
        // becomes 4 characters of Base64, but its size stays 3 and its version is that of the
        // stored bytes.
        const auto size = static_cast<std::int64_t>(bytes.size());
        std::string version = ProjectFiles::VersionOf(bytes);
        const bool is_image = base::IsImageFile(bytes);
        // An image gets no encoding, so at most one of the two conversions below is applied to the
        // bytes.
        std::string encoding = is_image ? std::string() : OtherEncodingOf(bytes);
        if (is_image) bytes = base::Base64(bytes);
        if (!encoding.empty()) bytes = base::DecodeText(bytes);
        return Ok(FileContent{.content = std::move(bytes),
                              .encoding = std::move(encoding),
                              .modTime = base::SecondsText(file.changedAt),
                              .size = size,
                              .version = std::move(version)});
    });

    // How the work towards a goal stands whose task folder this is.
    routes.Post("/file/goal", Right::Read, [this](const Caller& caller, const Directory& request) {
        return WithCode(kIllegalParams, [&] {
            return Ok(agents::LoadGoalDir(files_, caller.project, request.dir, caller.MayWrite()));
        });
    });

    routes.Get("/file/download", Right::Read, [this](const Caller& caller, const Key& request, const Reply& reply) {
        // KeyOf shortens a whole path to one within the project before Open sees it, while the
        // name offered for saving is made from the path as it was sent.
        reply.SendRaw(FileResponse(Open(caller, KeyOf(caller.project, request.key)),
                                   workspace::SentName(WithoutSlashes(request.key)), Disposition::Attachment));
    });

    routes.Post("/file/mkdir", Right::Write, [this](const Caller& caller, const Directory& request) {
        // Called for its errors alone: a path that can't be resolved ends here with
        // kIllegalParams, before a folder is made.
        WithCode(kIllegalParams, [&] { return files_.ResolveProjectFilePath(request.dir); });
        try {
            files_.CreateProjectDirectory(caller.project, request.dir);
        } catch (const base::Error& error) {
            throw caller.Refusal(kInvalidParams, "invalid_request_param", error.what() + (": " + error.Cause()));
        }
        return Ok();
    });

    routes.Post("/file/update", Right::Write, [this](const Caller& caller, const NewContent& request) {
        const auto path = WithCode(kIllegalParams, [&] { return files_.ResolveProjectFilePath(request.key); });
        // For the key "docs/a.txt" the filename must be "a.txt"; with "b.txt" nothing is written.
        if (path.filename() != request.filename) throw base::Error(kIllegalParams);
        return Save(caller, path, request.content, request.create, request.version);
    });

    routes.Post("/file/upload", {Right::Write, Body::Files}, [this](const Caller& caller, const http::Request& form) {
        const SentFile sent = ReadSentFile(caller, form);
        const std::string key = std::string(sent.Field("dir")) + "/" + sent.name;
        const auto path = WithCode(kIllegalParams, [&] { return files_.ResolveProjectFilePath(key); });
        // An upload names no version, so unless the field is exactly "true", Save writes without
        // comparing with what is there.
        return Save(caller, path, sent.content, sent.Field("create") == "true");
    });

    routes.Post("/file/delete", Right::Write, [this](const Caller& caller, const Keys& request) {
        if (request.keyList.empty()) throw caller.Refusal(kInvalidParams, "invalid_request_param");
        // One protected key refuses the whole request, and this comes first so that none of the
        // other keys is deleted by then.
        if (std::ranges::any_of(request.keyList, [this](const auto& key) { return IsProtected(key); }))
            throw base::Error(kPermissionDenied);
        // Runs after a failure too, since some of the keys may already be gone when DeleteFile
        // throws.
        const auto count = [&] { usage_.FilesChanged(caller.project); };
        try {
            files_.DeleteFile(caller.project, request.keyList);
        } catch (const base::Error& error) {
            count();
            throw base::Error(kInternal, std::string(kInternal), error.what());
        }
        count();
        return Ok();
    });

    routes.Post("/file/open_location", Right::Write, [this](const Caller& caller, const Key& request) {
        const auto folder = WithCode(kIllegalParams, [&] {
            return files_.FolderOf(caller.project).Locate(files_.ResolveProjectFilePath(request.key));
        });
        // The order counts: without a desktop, OpenOnDesktop isn't tried. Both cases give the same
        // error.
        if (!base::HasDesktop() || !base::OpenOnDesktop(folder)) throw base::Error(kInternal);
        return Ok();
    });
}

bool FileApi::IsProtected(std::string_view path) const {
    // The whole path is compared, so "snippet" is protected but "docs/snippet" is not. Platforms
    // without a folder of their own protect nothing.
    const std::string_view name = WithoutSlashes(path);
    return name == "snippet" || name == "knowledge" ||
           std::ranges::any_of(bots_.Platforms(),
                               [&](const auto& platform) { return platform->HasFolder() && platform->key == name; });
}

std::string FileApi::KeyOf(const std::string& project, const std::string& path) const {
    // A path without a leading slash is taken to be within the project already.
    if (!path.starts_with('/')) return path;
    return WithCode(kPermissionDenied, [&] {
        const auto folder = files_.FolderOf(project).Locate({});
        // Normalizing works on the text alone and resolves ".." before the comparison: with the
        // project in /p, "/p/x/../a.txt" is compared as "/p/a.txt" and gives "a.txt". A path
        // outside the folder comes back as it was, and it is left to Open to judge it.
        return base::RestWithin(folder, std::filesystem::path(path).lexically_normal()).value_or(path).string();
    });
}

base::Folder::PlainFile FileApi::Open(const Caller& caller, const std::string& path) const {
    auto file = WithCode(kPermissionDenied, [&] { return files_.Open(caller.project, path); });
    // Asked after opening because IsSecret is given the file that was found, not the path that was
    // sent.
    if (!caller.MayWrite() && files_.IsSecret(caller.project, file.file))
        throw caller.Refusal(kPermissionDenied, "notice_permission_deny");
    return file;
}

Result FileApi::Save(const Caller& caller, const std::string& path, std::string_view content, bool create,
                     std::string_view version) {
    // False means that nothing was replaced. `create` is tested first and so wins over a version;
    // with neither, the content is written unconditionally and the result is true.
    const bool done = WithCode(kInternal, [&] {
        if (create) return files_.CreateFile(caller.project, path, content);
        if (!version.empty()) return files_.ReplaceVersion(caller.project, path, version, content);
        files_.UpdateFileContent(caller.project, path, content);
        return true;
    });
    // Without `create`, false can only come from ReplaceVersion: the file is no longer the version
    // that the caller had read.
    if (!done && !create) base::ThrowChanged();
    if (!done) throw caller.InvalidRequest(path + " exists");
    usage_.FilesChanged(caller.project);
    // Opened again to answer with the time and size that the stored file now has.
    const auto file = WithCode(kInternal, [&] { return files_.Open(caller.project, path); });
    return Ok(Written{base::SecondsText(file.changedAt), static_cast<std::int64_t>(file.size),
                      ProjectFiles::VersionOf(content)});
}

}  // namespace api
