#include "api/api.h"

#include <sys/stat.h>

#include "accounts/accounts.h"
#include "api/account.h"
#include "api/cross_origin.h"
#include "api/frame.h"
#include "api/own_account.h"
#include "api/project.h"
#include "api/role.h"
#include "api/web_front.h"

std::span<const base::EmbeddedFile> EditorFiles();

namespace api {

namespace {

// Differs for every build and every replaced program file.
std::string ProgramMark(const std::string& version) {
    struct stat program;
    if (stat("/proc/self/exe", &program) != 0) return version;
    return version + "|" + std::to_string(program.st_size) + "|" + std::to_string(program.st_mtime);
}

}  // namespace

struct Api::State {
    explicit State(const Services& given) : services(given) {
        ownAccount.Register(routes);
        accounts.Register(routes);
        roles.Register(routes);
        projects.Register(routes);
    }

    Services services;
    WebFront front{EditorFiles(), ProgramMark(services.version), services.settings};
    Sessions sessions{services.sessions, services.accounts.users};
    Frame frame{services, sessions};
    Routes routes;

    OwnAccountApi ownAccount{services.settings, services.accounts, sessions};
    AccountApi accounts{services.settings, services.accounts, sessions};
    RoleApi roles{services.accounts.roles, services.accounts.menus};
    ProjectApi projects{services.settings, services.accounts.projects, services.cache};
};

Api::Api(const Services& services) : state_(std::make_unique<State>(services)) {}

Api::~Api() = default;

void Api::Handle(http::Request request, http::Answer answer) {
    if (auto preflight = AnswerPreflight(request)) return answer.Send(std::move(*preflight));
    http::Headers headers = CrossOriginHeaders(request);

    if (!WebFront::Owns(request.path))
        if (auto match = state_->routes.Find(request.method, request.path))
            return state_->frame.Serve(std::move(*match), std::move(request), std::move(answer), std::move(headers));

    http::Response response;
    if (WebFront::Owns(request.path)) response = state_->front.Answer(request);
    else response.status = 404;
    for (const auto& [name, value] : headers.Fields()) response.headers.Add(name, value);
    answer.Send(std::move(response));
}

http::Response Api::Lost() {
    http::Response response;
    response.headers.Add("Content-Type", "application/json; charset=utf-8");
    response.body = ErrorBody(base::codes::kInternal, base::codes::kInternal);
    return response;
}

}  // namespace api
