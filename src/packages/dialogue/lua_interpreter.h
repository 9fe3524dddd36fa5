#pragma once

#include <deque>
#include <memory>
#include <string>
#include <unordered_map>

#include "packages/dialogue/lua_value.h"

struct lua_Debug;
struct lua_State;

namespace tessary::engine {

/// A sandboxed Lua interpreter that cannot hang the game or reach outside it. It provides the base, string, table and
/// math libraries without the functions that load code, accepts only text chunks, and limits steps and memory. Dialogue
/// owns one.
class LuaInterpreter {
public:
    static constexpr int MostSteps = 1'000'000;  ///< the limit for one Run, including nested ones
    static constexpr size_t MostOctets = 16 << 20;

    LuaInterpreter();
    LuaInterpreter(const LuaInterpreter&) = delete;

    // These throw LuaException. A returned table or function is converted to nil.
    LuaValue Run(const std::string& chunk);
    void Compile(const std::string& chunk);
    void Register(const std::string& name, LuaFunction function);

private:
    static LuaInterpreter& Of(lua_State* state);
    static void* Allocate(void* self, void* block, size_t oldSize, size_t newSize);
    static void CountSteps(lua_State* state, lua_Debug* where);
    static int CallRegistered(lua_State* state);
    void PushChunk(const std::string& chunk);
    [[noreturn]] void ThrowError();

    size_t octets_ = 0;
    int stepsLeft_ = 0;
    int depth_ = 0;                      ///< the number of nested Runs
    std::deque<LuaFunction> functions_;  ///< Lua has pointers to them, and one may be replaced while it runs
    std::unordered_map<std::string, int> compiled_;  ///< indices in Lua's registry
    std::unique_ptr<lua_State, void (*)(lua_State*)> state_;
};

}  // namespace tessary::engine
