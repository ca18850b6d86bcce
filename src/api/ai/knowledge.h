#pragma once

namespace ai {
class KnowledgeBases;
}  // namespace ai

namespace api {

class Routes;
struct Caller;

// The page of a project's knowledge bases.
class KnowledgeApi {
public:
    explicit KnowledgeApi(ai::KnowledgeBases& bases) : bases_(bases) {}

    void Register(Routes& routes);

private:
    ai::KnowledgeBases& bases_;
};

}  // namespace api
