#pragma once

#include <stdexcept>

#include "storage/database.h"

namespace storage {

// What this thread is doing on its databases. A read inside a read or a write goes on in the same snapshot or
// transaction instead of opening a second one, and a write inside a write is refused before it waits for itself.
class Scope {
public:
    Scope(const Database& database, Connection& connection, bool writing)
        : database_(&database), connection_(&connection), writing_(writing), outer_(innermost_) {
        innermost_ = this;
    }
    ~Scope() { innermost_ = outer_; }
    Scope(const Scope&) = delete;

    // The connection on which this thread already works, if any.
    static Connection* Of(const Database& database) {
        for (const Scope* scope = innermost_; scope; scope = scope->outer_)
            if (scope->database_ == &database) return scope->connection_;
        return nullptr;
    }

    static bool IsWriting() {
        for (const Scope* scope = innermost_; scope; scope = scope->outer_)
            if (scope->writing_) return true;
        return false;
    }

    static void RefuseNestedWrite() {
        if (IsWriting())
            throw std::logic_error("Write was called inside a write job: use the connection that the job was given");
    }

private:
    static inline thread_local const Scope* innermost_ = nullptr;

    const Database* database_;
    Connection* connection_;
    bool writing_;
    const Scope* outer_;
};

}  // namespace storage
