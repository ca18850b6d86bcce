/*
 * Runs one script or condition in a new Lua state and turns its result into a node's output.
 * RunLua creates the state with an allocator that counts against the job's memory, then calls
 * Perform in protected mode, so that a Lua error raised there comes back as a message. Perform
 * lets ReachesOutside choose the libraries, runs the code, calls main_handler and leaves the
 * result to Take. Job and result travel in one Work, since lua_cpcall passes a single pointer.
 */
#include "scripts/interpreters/lua.h"

#include <fmt/format.h>
#include <sys/random.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <lua.hpp>
#include <memory>

#include "base/error.h"
#include "base/json/sort_keys.h"

namespace scripts {
namespace {

constexpr int kMaxDepth = 100;

// Allocate changes this through a bare pointer that the state keeps, so it must outlive the state.
struct MemoryBudget {
    std::size_t used = 0;
    std::size_t max = 0;
};

// Lua allocates, resizes and frees through this one function; a new block comes with an old size
// of 0. With 900 of 1000 bytes used, growing a block from 50 to 200 needs 150 more and is refused:
// the old block stays as it was, and Lua raises its memory error. Shrinking is never checked
// against the limit.
void* Allocate(void* data, void* block, std::size_t old_size, std::size_t new_size) {
    MemoryBudget& budget = *static_cast<MemoryBudget*>(data);
    if (new_size == 0) {
        budget.used -= old_size;
        std::free(block);
        return nullptr;
    }
    if (new_size > old_size && budget.used + new_size - old_size > budget.max) return nullptr;
    void* moved = std::realloc(block, new_size);
    if (moved) budget.used += new_size - old_size;
    return moved;
}

// The only globals that give access to files, programs, further code and the interpreter itself.
constexpr std::string_view kUnsafeGlobals[] = {"_G",      "debug",    "dofile",     "getfenv", "io",
                                               "load",    "loadfile", "loadstring", "module",  "os",
                                               "package", "require",  "setfenv"};

// The functions of `os` that restricted code keeps.
constexpr const char* kClock[] = {"time", "date", "clock", "difftime"};

// The real os.exit would end the whole process, and the caller would get no Returned.
int RefuseExit(lua_State* lua) { return luaL_error(lua, "os.exit can't be used here: return from main_handler"); }

// Opens the libraries without those globals, except for the time functions.
void OpenSafeLibraries(lua_State* lua) {
    const luaL_Reg libraries[] = {{"", luaopen_base},
                                  {LUA_STRLIBNAME, luaopen_string},
                                  {LUA_TABLIBNAME, luaopen_table},
                                  {LUA_MATHLIBNAME, luaopen_math},
                                  {LUA_OSLIBNAME, luaopen_os}};
    for (const luaL_Reg& library : libraries) {
        lua_pushcfunction(lua, library.func);
        lua_pushstring(lua, library.name);
        lua_call(lua, 1, 0);
    }
    for (const char* name : {"dofile", "loadfile", "load", "loadstring", "require"}) {
        lua_pushnil(lua);
        lua_setglobal(lua, name);
    }
    lua_getglobal(lua, LUA_OSLIBNAME);
    lua_newtable(lua);
    // Index -2 means two different tables here: the full library when the field is read, and the
    // new table when it is written, because the value just read then lies on top.
    for (const char* name : kClock) {
        lua_getfield(lua, -2, name);
        lua_setfield(lua, -2, name);
    }
    lua_setglobal(lua, LUA_OSLIBNAME);
    lua_pop(lua, 1);
}

void OpenAll(lua_State* lua) {
    luaL_openlibs(lua);
    lua_getglobal(lua, LUA_OSLIBNAME);
    lua_pushcfunction(lua, RefuseExit);
    lua_setfield(lua, -2, "exit");
    lua_getglobal(lua, LUA_DBLIBNAME);
    lua_pushnil(lua);
    lua_setfield(lua, -2, "sethook");
    lua_pop(lua, 2);
}

// The view points into Lua's memory and holds only while the value stays on the stack. A number
// there is turned into a string in place; anything else that is no string gives an empty view.
std::string_view TextAt(lua_State* lua, int index) {
    std::size_t size = 0;
    const char* text = lua_tolstring(lua, index, &size);
    return text ? std::string_view(text, size) : std::string_view();
}

json::Value ToJson(lua_State* lua, int index, int depth);

// A table whose keys are 1 to n is a list; everything else, an empty one too, is an object.
json::Value TableToJson(lua_State* lua, int index, int depth) {
    if (depth > kMaxDepth) luaL_error(lua, "main_handler returned a table that is nested too deeply, or holds itself");
    // Each level leaves its key and value on the stack while the next one runs, which would soon
    // exceed the room that Lua guarantees to a C function.
    luaL_checkstack(lua, 4, "nested too deeply");
    std::size_t count = 0;
    bool is_list = true;
    for (lua_pushnil(lua); lua_next(lua, index); lua_pop(lua, 1)) {
        ++count;
        is_list = is_list && lua_type(lua, -2) == LUA_TNUMBER;
    }
    // {10, 20, 30} has 3 keys and length 3, so it is a list. With only the keys 1 and 3, the count
    // is 2 but the length is 1 or 3, so it becomes an object with the keys "1" and "3".
    if (is_list && count > 0 && lua_objlen(lua, index) == count) {
        json::Array list;
        list.reserve(count);
        for (std::size_t at = 1; at <= count; ++at) {
            lua_rawgeti(lua, index, static_cast<int>(at));
            list.push_back(ToJson(lua, lua_gettop(lua), depth + 1));
            lua_pop(lua, 1);
        }
        return list;
    }
    json::Object object;
    for (lua_pushnil(lua); lua_next(lua, index); lua_pop(lua, 1)) {
        // A copy, since turning the key itself into text would confuse the loop.
        lua_pushvalue(lua, -2);
        if (!lua_isstring(lua, -1))
            luaL_error(lua, "main_handler returned a table with a %s as key", luaL_typename(lua, -1));
        const std::string key(TextAt(lua, -1));
        lua_pop(lua, 1);
        // The number 1 and the string "1" give the same key; the one visited later wins.
        object.insert_or_assign(key, ToJson(lua, lua_gettop(lua), depth + 1));
    }
    return object;
}

json::Value ToJson(lua_State* lua, int index, int depth) {
    switch (lua_type(lua, index)) {
        case LUA_TNIL: return nullptr;
        case LUA_TBOOLEAN: return lua_toboolean(lua, index) != 0;
        case LUA_TNUMBER: return lua_tonumber(lua, index);
        case LUA_TSTRING: return json::Value(TextAt(lua, index));
        case LUA_TTABLE: return TableToJson(lua, index, depth);
        default: luaL_error(lua, "main_handler returned a table that holds a %s", luaL_typename(lua, index));
    }
    return nullptr;
}

// What the top of the stack means as a node's output.
void Take(lua_State* lua, Returned& returned) {
    const int top = lua_gettop(lua);
    if (lua_type(lua, top) == LUA_TNUMBER) {
        returned.value = lua_tonumber(lua, top);
    } else if (lua_istable(lua, top)) {
        json::Value table = ToJson(lua, top, 0);
        // Lua visits keys in no fixed order, so without this the same table could give different
        // texts.
        json::SortKeys(table);
        returned.value = json::Text(table);
    } else {
        // Nil becomes "nil" and true becomes "true". The global is looked up after the script has
        // run, so a tostring that the script defined itself is the one called.
        lua_getglobal(lua, "tostring");
        lua_pushvalue(lua, top);
        lua_call(lua, 1, 1);
        returned.value = json::Value(TextAt(lua, -1));
        returned.mayHoldJson = true;
    }
}

struct Work {
    const Job& job;
    Returned& returned;
};

int Perform(lua_State* lua) {
    const auto& [job, returned] = *static_cast<Work*>(lua_touserdata(lua, 1));
    if (ReachesOutside(job)) OpenAll(lua);
    else OpenSafeLibraries(lua);
    if (job.isCondition) {
        // In Lua only nil and false count as false, so the condition 0 holds.
        const std::string chunk = fmt::format("\nif ({})\nthen\n\treturn true\nelse\n\treturn false\nend\n", job.code);
        if (luaL_loadbuffer(lua, chunk.data(), chunk.size(), "=condition") != 0) lua_error(lua);
        lua_call(lua, 0, 1);
        returned.value = lua_toboolean(lua, -1) != 0;
        return 0;
    }
    // Bytecode could corrupt the interpreter, so only source text is accepted.
    if (job.code.starts_with(LUA_SIGNATURE[0])) luaL_error(lua, "the code is compiled: Lua source is needed");
    if (luaL_loadbuffer(lua, job.code.data(), job.code.size(), "=script") != 0) lua_error(lua);
    lua_call(lua, 0, 0);
    lua_getglobal(lua, "main_handler");
    if (lua_isnil(lua, -1)) {
        // Returned normally and not raised, because RunLua clears the whole result after a Lua
        // error and lacksHandler would be lost. A main_handler that is declared local ends up here
        // too.
        returned.error = "the code has no function main_handler";
        returned.lacksHandler = true;
        return 0;
    }
    lua_newtable(lua);
    for (const auto& [key, value] : job.parameters) {
        const std::string_view text = value.is_string() ? std::string_view(value.get_string()) : std::string_view();
        lua_pushlstring(lua, text.data(), text.size());
        lua_setfield(lua, -2, std::string(key).c_str());
    }
    lua_call(lua, 1, 1);
    Take(lua, returned);
    return 0;
}

}  // namespace

// A condition may contain input from an outside caller, so it is always restricted.
bool ReachesOutside(const Job& job) {
    if (job.isCondition) return false;
    const auto is_letter = [](unsigned char c) { return std::isalnum(c) || c == '_'; };
    const auto last = job.code.end();
    // Words are compared whole, so "loader" isn't "load"; those in comments and strings count as
    // well. os.time is passed over, while os.execute, a bare os and "os .time" give true, since
    // the dot must follow at once.
    for (auto begin = job.code.begin(); begin != last;) {
        begin = std::find_if(begin, last, is_letter);
        const auto end = std::find_if_not(begin, last, is_letter);
        const std::string_view word(begin, end);
        begin = end;
        if (word == LUA_OSLIBNAME && end != last && *end == '.') {
            const std::string_view member(end + 1, std::find_if_not(end + 1, last, is_letter));
            if (std::ranges::find(kClock, member) != std::end(kClock)) continue;
        }
        if (std::ranges::find(kUnsafeGlobals, word) != std::end(kUnsafeGlobals)) return true;
    }
    return false;
}

Returned RunLua(const Job& job) {
    // math.random would otherwise give the same numbers in each run, or those that the script before has chosen.
    unsigned seed = 0;
    if (::getrandom(&seed, sizeof seed, 0) > 0) std::srand(seed);
    MemoryBudget budget{.max = static_cast<std::size_t>(job.memory)};
    Returned returned;
    // Declared after the budget, so that lua_close, which frees through Allocate, runs while the
    // budget still exists. With a memory of 0 the first allocation is refused and there is no
    // state.
    const std::unique_ptr<lua_State, void (*)(lua_State*)> lua(lua_newstate(Allocate, &budget), lua_close);
    if (!lua) {
        returned.error = "not enough memory";
        return returned;
    }
    Work work{job, returned};
    if (lua_cpcall(lua.get(), Perform, &work) != 0) {
        // Drops what Perform had filled in before the error. After error({}) a table lies on the
        // stack, for which TextAt is empty, hence the fallback message.
        returned = {};
        const std::string_view text = TextAt(lua.get(), -1);
        returned.error = text.empty() ? "the script failed with an error that is no text" : text;
    }
    return returned;
}

}  // namespace scripts
