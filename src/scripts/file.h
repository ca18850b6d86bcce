/*
 * Gives a descriptor one owner, with -1 for none, so that it is closed once.
 */
#pragma once

#include <unistd.h>

#include <utility>

namespace scripts {

// An open descriptor, closed at its end.
class File {
public:
    File() = default;
    explicit File(int number) : number_(number) {}
    File(File&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    // The old descriptor passes to the other object, which closes it at its own end.
    File& operator=(File&& other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~File() { Close(); }

    int Number() const { return number_; }
    void Close() {
        if (number_ >= 0) ::close(std::exchange(number_, -1));
    }

private:
    int number_ = -1;
};

}  // namespace scripts
