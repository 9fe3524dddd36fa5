#include "packages/dialogue/lua_interpreter.h"

#include <lua5.4/lauxlib.h>
#include <lua5.4/lualib.h>

#include <cstdlib>
#include <vector>

#include "foundation/log/console.h"

// This is Lua's C++ build: its errors are exceptions, which run destructors. None of them is a std::exception, and
// nothing here may catch them.
namespace tessary::engine {
namespace {

constexpr int stepsBetweenCounts = 1000;
/// Allocating this much also counts as a step. Otherwise, an endless loop that appends to a text would copy it for
/// hours.
constexpr size_t octetsPerStep = 64;
constexpr size_t mostCompiledChunks = 4096;

/// Removes the functions that load code, and those in which Lua runs without counting steps: finalisers, handlers of an
/// error that the count itself has raised, and library loops that allocate nothing.
constexpr const char* luaPrelude = R"(
    load, loadfile, dofile, string.dump = nil
    local setmetatable, rawget, pcall, error, type, select = setmetatable, rawget, pcall, error, type, select
    local rep, move, print, tostring = string.rep, table.move, print, tostring
    function _G.setmetatable(object, meta)
        if type(meta) == "table" and (rawget(meta, "__gc") ~= nil or rawget(meta, "__len") ~= nil) then
            error("__gc and __len are not supported", 2)
        end
        return setmetatable(object, meta)
    end
    local function handle(handler, succeeded, ...)
        if succeeded then return true, ... end
        return false, handler((...))
    end
    function xpcall(work, handler, ...) return handle(handler, pcall(work, ...)) end
    function string.rep(text, count, separator)
        if text == "" and (separator or "") == "" then return "" end
        return rep(text, count, separator)
    end
    function table.move(source, first, last, ...)
        for _ = first, last do end
        return move(source, first, last, ...)
    end
    function _G.print(...)
        local line = ""
        for i = 1, select("#", ...) do line = line .. (i > 1 and "\t" or "") .. tostring((select(i, ...))) end
        print(line)
    end)";

void PushLuaValue(lua_State* state, const LuaValue& value) {
    if (const auto* const flag = std::get_if<bool>(&value)) return lua_pushboolean(state, *flag);
    if (const auto* const whole = std::get_if<int64_t>(&value)) return lua_pushinteger(state, *whole);
    if (const auto* const number = std::get_if<double>(&value)) return lua_pushnumber(state, *number);
    if (const auto* const text = std::get_if<std::string>(&value))
        return static_cast<void>(lua_pushlstring(state, text->data(), text->size()));
    lua_pushnil(state);
}

/// Converts a Lua value. Tables and functions become nil.
LuaValue ReadLuaValue(lua_State* state, int index) {
    switch (lua_type(state, index)) {
        case LUA_TBOOLEAN:
            return lua_toboolean(state, index) != 0;
        case LUA_TNUMBER:
            if (lua_isinteger(state, index)) return static_cast<int64_t>(lua_tointeger(state, index));
            return Canonical(lua_tonumber(state, index));
        case LUA_TSTRING:
            return std::string(lua_tostring(state, index), lua_rawlen(state, index));
        default:
            return {};
    }
}

}  // namespace

LuaInterpreter::LuaInterpreter() : state_(lua_newstate(Allocate, this), lua_close) {
    if (!state_) throw std::bad_alloc();
    constexpr luaL_Reg libraries[] = {{LUA_GNAME, luaopen_base},
                                      {LUA_STRLIBNAME, luaopen_string},
                                      {LUA_TABLIBNAME, luaopen_table},
                                      {LUA_MATHLIBNAME, luaopen_math}};
    for (const auto& [name, open] : libraries) luaL_requiref(state_.get(), name, open, true);
    lua_settop(state_.get(), 0);
    Register("print", [](LuaArguments line) {
        EngineConsole::Log(TextArgument(line, 0));
        return LuaValue();
    });
    Run(luaPrelude);
}

LuaValue LuaInterpreter::Run(const std::string& chunk) {
    lua_State* const state = state_.get();
    PushChunk(chunk);
    if (depth_++ == 0) {
        stepsLeft_ = MostSteps;
        lua_sethook(state, CountSteps, LUA_MASKCOUNT, stepsBetweenCounts);
    }
    const int status = lua_pcall(state, 0, 1, 0);
    --depth_;
    if (status != LUA_OK) ThrowError();
    LuaValue result = ReadLuaValue(state, -1);
    lua_pop(state, 1);
    return result;
}

void LuaInterpreter::Compile(const std::string& chunk) {
    PushChunk(chunk);
    lua_pop(state_.get(), 1);
}

void LuaInterpreter::Register(const std::string& name, LuaFunction function) {
    lua_State* const state = state_.get();
    lua_pushglobaltable(state);
    lua_pushstring(state, name.c_str());
    lua_pushlightuserdata(state, &functions_.emplace_back(std::move(function)));
    lua_pushcclosure(state, CallRegistered, 1);
    lua_rawset(state, -3);
    lua_pop(state, 1);
}

LuaInterpreter& LuaInterpreter::Of(lua_State* state) {
    void* self = nullptr;
    lua_getallocf(state, &self);
    return *static_cast<LuaInterpreter*>(self);
}

void* LuaInterpreter::Allocate(void* self, void* block, size_t oldSize, size_t newSize) {
    LuaInterpreter& lua = *static_cast<LuaInterpreter*>(self);
    if (!block) oldSize = 0;  // then oldSize is the kind of the new object
    if (newSize == 0) {
        lua.octets_ -= oldSize;
        std::free(block);
        return nullptr;
    }
    if (lua.depth_ > 0 && newSize > oldSize) {  // outside a run, no code would catch Lua's error
        if (lua.octets_ + (newSize - oldSize) > MostOctets) return nullptr;
        lua.stepsLeft_ -= static_cast<int>(newSize / octetsPerStep);
    }
    void* const moved = std::realloc(block, newSize);
    if (moved) lua.octets_ += newSize - oldSize;
    return moved;
}

void LuaInterpreter::CountSteps(lua_State* state, lua_Debug*) {
    int& left = Of(state).stepsLeft_;
    left = std::max(left - stepsBetweenCounts, 0);
    if (left > 0) return;
    // From now on every step fails. Otherwise, a pcall in a loop would run for ever.
    lua_sethook(state, CountSteps, LUA_MASKCOUNT, 1);
    luaL_error(state, "the script does not end: stopped after %d steps", MostSteps);
}

int LuaInterpreter::CallRegistered(lua_State* state) {
    std::vector<LuaValue> arguments;
    for (int i = 1; i <= lua_gettop(state); ++i) {
        if (lua_type(state, i) > LUA_TSTRING)
            return luaL_error(state, "a %s cannot leave Lua", luaL_typename(state, i));
        arguments.push_back(ReadLuaValue(state, i));
    }
    const auto& function = *static_cast<const LuaFunction*>(lua_touserdata(state, lua_upvalueindex(1)));
    try {
        PushLuaValue(state, Canonical(function(arguments)));
        return 1;
    } catch (const LuaException& error) {
        lua_pushstring(state, error.what());  // from a nested run, and already contains its place
        return lua_error(state);
    } catch (const std::exception& error) {
        return luaL_error(state, "%s", error.what());
    }
}

void LuaInterpreter::PushChunk(const std::string& chunk) {
    lua_State* const state = state_.get();
    if (const auto known = compiled_.find(chunk); known != compiled_.end())
        return static_cast<void>(lua_rawgeti(state, LUA_REGISTRYINDEX, known->second));
    if (luaL_loadbufferx(state, chunk.data(), chunk.size(), chunk.c_str(), "t") != LUA_OK) ThrowError();
    if (compiled_.size() >= mostCompiledChunks) return;
    lua_pushvalue(state, -1);
    compiled_.emplace(chunk, luaL_ref(state, LUA_REGISTRYINDEX));
}

void LuaInterpreter::ThrowError() {
    lua_State* const state = state_.get();
    const std::string text = LuaText(ReadLuaValue(state, -1));
    lua_pop(state, 1);
    throw LuaException(text.empty() ? "an error without a message" : text);
}

}  // namespace tessary::engine
