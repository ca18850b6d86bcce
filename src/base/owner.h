#pragma once

#include <memory>
#include <utility>
#include <vector>

namespace base {

// Owns objects of any type and destroys them newest first. With it a header can offer references to classes that it
// only declares.
class Owner {
public:
    Owner() = default;
    Owner(const Owner&) = delete;
    ~Owner() { Clear(); }

    template <class T, class... Arguments>
    T& Make(Arguments&&... arguments) {
        const auto object = std::make_shared<T>(std::forward<Arguments>(arguments)...);
        objects_.push_back(object);
        return *object;
    }

    void Clear() {
        while (!objects_.empty()) objects_.pop_back();
    }

private:
    std::vector<std::shared_ptr<void>> objects_;
};

}  // namespace base
