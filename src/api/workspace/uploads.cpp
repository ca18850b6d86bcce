/*
 * Registers three routes for files that are known by an id: one stores an attached file, one shows
 * it inline and one sends it as a download. The upload settles on a project, stores the content
 * and then reports that the project's files have changed. Both reading routes look the id up
 * together with the caller's project, but preview asks MaySee about one candidate after another,
 * while download judges only the first.
 */
#include "api/workspace/uploads.h"

#include "accounts/projects/projects.h"
#include "accounts/projects/usage.h"
#include "api/frame/file_response.h"
#include "api/frame/routes.h"
#include "api/frame/sent_file.h"
#include "workspace/files/uploads.h"

namespace api {

namespace {

struct Id {
    std::string id;
};
BOOST_DESCRIBE_STRUCT(Id, (), (id))

}  // namespace

void UploadApi::Register(Routes& routes) {
    // Members who may only read attach files, too. An upload never changes another file.
    routes.Post("/user/upload", {Right::Read, Body::Files}, [this](const Caller& caller, const http::Request& form) {
        const SentFile sent = ReadSentFile(caller, form);
        // A caller without a project stores into the user's default project. If there is none
        // either, the project stays empty and the upload still goes on.
        std::string project = caller.project;
        if (project.empty())
            if (const auto own = projects_.GetDefaultProject(caller.user)) project = own->uuid;
        try {
            const std::string id = uploads_.Add(project, caller.user, sent.name, sent.content);
            // Comes after Add, so an upload that fails reports no change.
            usage_.FilesChanged(project);
            return Ok(json::Object{{"fileId", id}});
        } catch (const base::Error& error) {
            // Its own words name folders of the server.
            throw base::Error(base::codes::kInternal, std::string(base::codes::kInternal),
                              std::string(error.what()) + ": " + error.Cause());
        }
    });

    routes.Get("/user/preview/:id", Right::Read, [this](const Caller& caller, const Id& request, const Reply& reply) {
        // The first upload that the caller may see decides the answer: if it can't be opened, the
        // notice goes out and the later ones aren't tried.
        for (const workspace::UploadFile& upload : uploads_.GetUploadFiles(request.id, caller.project)) {
            if (!MaySee(caller, upload.project)) continue;
            try {
                return reply.SendRaw(
                    FileResponse(uploads_.Open(upload), upload.name, Disposition::Inline, "image/jpg"));
            } catch (const base::Error&) {
                return reply.SendRaw(PlainText(caller.Text("notice_file_not_found")));
            }
        }
        // Reached both when the id has no upload and when the caller may see none of them, and the
        // answer doesn't tell which.
        reply.SendRaw(PlainText("fileId not found"));
    });

    routes.Get("/user/download/:id", Right::Read, [this](const Caller& caller, const Id& request, const Reply& reply) {
        const auto uploads = uploads_.GetUploadFiles(request.id, caller.project);
        if (uploads.empty()) return reply.SendRaw(PlainText(caller.Text("notice_file_not_found")));
        // Stricter than the preview: a file of another project is refused even if the caller could
        // enter that project.
        if (uploads.front().project != caller.project)
            return reply.SendRaw(PlainText(std::string(base::codes::kPermissionDenied)));
        try {
            reply.SendRaw(FileResponse(uploads_.Open(uploads.front()), uploads.front().name, Disposition::Attachment));
        } catch (const base::Error&) {
            reply.SendRaw(PlainText(caller.Text("notice_file_not_found")));
        }
    });
}

// The caller's own project passes without a lookup. A caller with an API key is held to that
// project. Anybody else also sees files of a project that Enter lets them into, and the place it
// finds counts only if its project is the one asked for.
bool UploadApi::MaySee(const Caller& caller, const std::string& project) {
    if (project == caller.project) return true;
    if (caller.byApiKey) return false;
    const auto place = projects_.Enter(project, caller.user);
    return place && place->project.uuid == project;
}

}  // namespace api
