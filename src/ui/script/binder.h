// Offers C++ classes, records and functions to Lua scripts.
//
// What a script may hand over follows from an operation's C++ type: numbers, texts, truth values,
// and objects of the types that `kTypeName` names. An operation is a row of a table, and one
// function serves them all.
//
//   constexpr Operation kOperations[] = {Bind<&IDoor::Open>("Open"), Bind<&IDoor::Close>("Close")};
#pragma once

#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <tuple>
#include <type_traits>
#include <utility>

#include "base/catch_all.h"
#include "lua/lua.h"

extern "C" {
#include <tolua++.h>
}

namespace pelmo::script {

/// What scripts call an object's type; null for what is no object.
template <typename T>
inline constexpr const char* kTypeName = nullptr;

struct Argument {
  enum Kind { kNumber, kText, kTruth, kObject, kValue, kAnything };  // all but values may be nil
  Kind kind = kNumber;
  const char* type = nullptr;
};

/// `T` without a reference.
template <typename T>
constexpr Argument ArgumentOf() {
  using Value = std::remove_cvref_t<T>;
  if constexpr (kTypeName<Value> != nullptr) {
    return {Argument::kValue, kTypeName<Value>};
  } else if constexpr (std::is_same_v<Value, bool>) {
    return {Argument::kTruth};
  } else if constexpr (std::is_arithmetic_v<Value>) {
    return {Argument::kNumber};
  } else if constexpr (std::is_same_v<Value, const char*> || std::is_same_v<Value, std::string>) {
    return {Argument::kText};
  } else if constexpr (std::is_same_v<Value, void*>) {
    return {Argument::kAnything};
  } else {
    using Object = std::remove_pointer_t<Value>;
    static_assert(kTypeName<Object> != nullptr, "scripts have no name for this type");
    return {Argument::kObject, kTypeName<Object>};
  }
}

/// Truncated, and reduced to the width of `T`.
template <typename T>
T ToNumber(lua_Number value) {
  if constexpr (std::is_floating_point_v<T>) {
    return static_cast<T>(value);
  } else {
    constexpr lua_Number kLimit = 9.2e18;
    return std::fabs(value) < kLimit ? static_cast<T>(static_cast<int64_t>(value)) : T();
  }
}

/// The result belongs to Lua when it is an object that was returned by value.
template <typename T>
void Push(lua_State* lua, const T& value) {
  if constexpr (kTypeName<T> != nullptr) {
    tolua_pushusertype_and_takeownership(lua, tolua_copy(lua, const_cast<T*>(&value), sizeof(T)),
                                         kTypeName<T>);
  } else if constexpr (std::is_same_v<T, bool>) {
    lua_pushboolean(lua, value);
  } else if constexpr (std::is_arithmetic_v<T>) {
    lua_pushnumber(lua, static_cast<lua_Number>(value));
  } else if constexpr (std::is_same_v<T, const char*>) {
    tolua_pushstring(lua, value);
  } else if constexpr (std::is_same_v<T, std::string>) {
    lua_pushlstring(lua, value.data(), value.size());
  } else {
    using Object = std::remove_pointer_t<T>;
    static_assert(kTypeName<Object> != nullptr, "scripts have no name for this type");
    tolua_pushusertype(lua, const_cast<std::remove_const_t<Object>*>(value), kTypeName<Object>);
  }
}

/// Nil, and what is missing, is the empty text.
inline const char* ToText(lua_State* lua, int at) {
  const char* text = tolua_tostring(lua, at, nullptr);
  return text != nullptr ? text : "";
}

/// One argument while the operation runs.
template <typename T>
class Slot {
  using Value = std::remove_cvref_t<T>;
  static constexpr bool kIsObject = kTypeName<Value> != nullptr;
  /// The script gets the final value back.
  static constexpr bool kIsResult = std::is_lvalue_reference_v<T> && !kIsObject;

 public:
  Slot(lua_State* lua, int at, int missing) {
    if constexpr (kIsObject) {
      value_ = static_cast<Value*>(tolua_tousertype(lua, at, nullptr));
    } else if constexpr (std::is_same_v<Value, bool>) {
      value_ = tolua_toboolean(lua, at, missing) != 0;
    } else if constexpr (std::is_arithmetic_v<Value>) {
      value_ = ToNumber<Value>(tolua_tonumber(lua, at, missing));
    } else if constexpr (std::is_same_v<Value, std::string>) {
      value_ = ToText(lua, at);
    } else if constexpr (std::is_same_v<Value, const char*>) {
      value_ = tolua_tostring(lua, at, nullptr);
    } else if constexpr (std::is_same_v<Value, void*>) {
      value_ = tolua_touserdata(lua, at, nullptr);
    } else {
      value_ = static_cast<Value>(tolua_tousertype(lua, at, nullptr));
    }
  }

  T value() {
    if constexpr (kIsObject) {
      return *value_;
    } else {
      return static_cast<T>(value_);
    }
  }

  int PushResult(lua_State* lua) const {
    if constexpr (kIsResult) Push(lua, value_);
    return kIsResult;
  }

 private:
  std::conditional_t<kIsObject, Value*, Value> value_{};
};

struct Operation {
  static constexpr size_t kMostArguments = 9;

  const char* name = nullptr;
  const char* self = nullptr;  // type of the object; null for a function
  std::array<Argument, kMostArguments> arguments{};
  int argument_count = 0;
  std::array<int, 2> defaults{};  // of the last arguments, which may then be missing
  int default_count = 0;
  int (*call)(lua_State* lua, const Operation& operation) = nullptr;

  int first_argument() const { return self != nullptr ? 2 : 1; }
  int default_of(int index) const {
    const int place = index - (argument_count - default_count);
    return place < 0 ? 0 : defaults[static_cast<size_t>(place)];
  }
};

/// Calls `function` with the script's arguments, and pushes the results. They have been checked.
template <typename Result, typename... Arguments, size_t... Index, typename Function>
int Call(lua_State* lua, const Operation& operation, std::index_sequence<Index...>,
         Function function) {
  std::tuple<Slot<Arguments>...> slots{
      Slot<Arguments>(lua, operation.first_argument() + static_cast<int>(Index),
                      operation.default_of(static_cast<int>(Index)))...};
  int results = 0;
  if constexpr (std::is_void_v<Result>) {
    CatchAll(operation.name, [&] { function(std::get<Index>(slots).value()...); });
  } else {
    Result result{};
    CatchAll(operation.name, [&] { result = function(std::get<Index>(slots).value()...); });
    Push(lua, result);
    results = 1;
  }
  ((results += std::get<Index>(slots).PushResult(lua)), ...);
  return results;
}

/// Ends the calling script with an error.
int FailWithoutSelf(lua_State* lua, const char* operation);

template <auto Method, typename Class, typename Result, typename... Arguments>
struct MethodCaller {
  static int Run(lua_State* lua, const Operation& operation) {
    auto* self = static_cast<Class*>(tolua_tousertype(lua, 1, nullptr));
    if (self == nullptr) return FailWithoutSelf(lua, operation.name);
    return Call<Result, Arguments...>(
        lua, operation, std::index_sequence_for<Arguments...>(), [=](Arguments... arguments) {
          return (self->*Method)(std::forward<Arguments>(arguments)...);
        });
  }
  static constexpr const char* kSelf = kTypeName<Class>;
  static constexpr std::array<Argument, sizeof...(Arguments)> kArguments{
      ArgumentOf<Arguments>()...};
};

template <auto Target, typename Type = decltype(Target)>
struct Caller;

template <auto Method, typename Class, typename Result, typename... Arguments>
struct Caller<Method, Result (Class::*)(Arguments...)>
    : MethodCaller<Method, Class, Result, Arguments...> {};

/// Scripts hand over no variable arguments.
template <auto Method, typename Class, typename Result, typename... Arguments>
struct Caller<Method, Result (Class::*)(Arguments..., ...)>
    : MethodCaller<Method, Class, Result, Arguments...> {};

template <auto Function, typename Result, typename... Arguments>
struct Caller<Function, Result (*)(Arguments...)> {
  static int Run(lua_State* lua, const Operation& operation) {
    return Call<Result, Arguments...>(lua, operation, std::index_sequence_for<Arguments...>(),
                                      Function);
  }
  static constexpr const char* kSelf = nullptr;
  static constexpr std::array<Argument, sizeof...(Arguments)> kArguments{
      ArgumentOf<Arguments>()...};
};

template <auto Target, typename... Defaults>
constexpr Operation Bind(const char* name, Defaults... defaults) {
  using Target_ = Caller<Target>;
  Operation operation{.name = name,
                      .self = Target_::kSelf,
                      .argument_count = static_cast<int>(Target_::kArguments.size()),
                      .defaults = {defaults...},
                      .default_count = sizeof...(Defaults),
                      .call = Target_::Run};
  for (size_t i = 0; i < Target_::kArguments.size(); ++i) {
    operation.arguments[i] = Target_::kArguments[i];
  }
  return operation;
}

/// A member of a record, or an array of them.
struct Field {
  const char* name = nullptr;
  Argument argument;
  int count = 0;  // of an array; 0 for a plain field
  void (*push)(lua_State* lua, void* record, int index) = nullptr;
  void (*store)(lua_State* lua, void* record, int index, int from) = nullptr;  // null: read only
};

template <auto Member>
struct FieldAccess;

template <typename Record, typename T, T Record::*Member>
struct FieldAccess<Member> {
  using Element = std::remove_extent_t<T>;
  static constexpr bool kIsText = std::is_same_v<Element, char>;
  static constexpr bool kIsArray = std::is_array_v<T> && !kIsText;

  static auto& Place(void* record, int index) {
    T& member = static_cast<Record*>(record)->*Member;
    if constexpr (kIsArray) {
      return member[index];
    } else {
      return member;
    }
  }

  static void Read(lua_State* lua, void* record, int index) {
    auto& place = Place(record, index);
    if constexpr (kIsText) {
      tolua_pushstring(lua, place);
    } else if constexpr (kTypeName<Element> != nullptr) {
      tolua_pushusertype(lua, &place, kTypeName<Element>);  // it stays the record's
    } else {
      Push(lua, place);
    }
  }

  static void Write(lua_State* lua, void* record, int index, int from) {
    auto& place = Place(record, index);
    if constexpr (kIsText) {
      const std::string_view text = ToText(lua, from);
      place[text.copy(place, sizeof(place) - 1)] = '\0';
    } else {
      place = Slot<Element>(lua, from, 0).value();
    }
  }

  static constexpr Argument kArgument = kIsText ? Argument{Argument::kText} : ArgumentOf<Element>();
  static constexpr int kCount = kIsArray ? static_cast<int>(std::extent_v<T>) : 0;
};

template <auto Member>
constexpr Field BindField(const char* name) {
  using Access = FieldAccess<Member>;
  return {name, Access::kArgument, Access::kCount, Access::Read, Access::Write};
}

/// The object seen as another of its bases.
template <typename Class, typename Base>
constexpr Field BindBase(const char* name) {
  return {.name = name, .push = [](lua_State* lua, void* object, int) {
            Push(lua, static_cast<Base*>(static_cast<Class*>(object)));
          }};
}

// All below add to the module or class that is open in `lua`. Forms of one name stand together, in
// the order in which they are tried.
void AddOperations(lua_State* lua, std::span<const Operation> operations);
void AddFields(lua_State* lua, std::span<const Field> fields);

/// Opens it; `tolua_endmodule` closes it. Without a base there is none.
void BeginClass(lua_State* lua, const char* table, const char* type, const char* base);
void BeginModule(lua_State* lua, const char* name);

}  // namespace pelmo::script
