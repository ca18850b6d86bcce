#pragma once

#include <condition_variable>
#include <exception>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/workers.h"
#include "scripts/containers/docker.h"

namespace scripts {

// Has the engine fetch the images that it lacks. Each is fetched once, however many scripts wait for it, and also when
// they no longer do: the next one finds it there.
class Images {
public:
    explicit Images(Docker& docker) : docker_(docker) {}
    ~Images() { end_.request_stop(); }

    // Blocks until the engine has the image.
    void Need(const std::string& image, const Docker::Limit& limit);

private:
    struct Pull {
        bool isDone = false;
        std::exception_ptr failure;
    };

    void Fetch(const std::string& image);

    Docker& docker_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::map<std::string, std::shared_ptr<Pull>> pulls_;
    std::stop_source end_;
    base::Workers workers_{"images", 8};
};

}  // namespace scripts
