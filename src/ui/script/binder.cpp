#include "ui/script/binder.h"

#include <cstdio>
#include <string_view>

namespace pelmo::script {
namespace {

/// On this stack, since a script's error leaves no room for destructors.
struct Message {
  template <typename... Args>
  explicit Message(const char* format, Args... args) {
    std::snprintf(text, sizeof(text), format, args...);
  }
  char text[256];
};

template <typename T>
const T& Upvalue(lua_State* lua) {
  return *static_cast<const T*>(lua_touserdata(lua, lua_upvalueindex(1)));
}

bool Check(lua_State* lua, int at, const Argument& argument, bool optional, tolua_Error* error) {
  switch (argument.kind) {
    case Argument::kNumber:
      return tolua_isnumber(lua, at, optional, error) != 0;
    case Argument::kText:
      return tolua_isstring(lua, at, optional, error) != 0;
    case Argument::kTruth:
      return tolua_isboolean(lua, at, optional, error) != 0;
    case Argument::kAnything:
      return tolua_isuserdata(lua, at, optional, error) != 0;
    case Argument::kObject:
      return tolua_isusertype(lua, at, argument.type, optional, error) != 0;
    case Argument::kValue:
      return tolua_isvaluenil(lua, at, error) == 0 &&
             tolua_isusertype(lua, at, argument.type, optional, error) != 0;
  }
  return false;
}

/// Most arguments are what they should be, and that can be seen without a look at the type's name.
bool IsPlainly(lua_State* lua, int at, const Argument& argument) {
  switch (argument.kind) {
    case Argument::kNumber:
      return lua_type(lua, at) == LUA_TNUMBER;
    case Argument::kText:
      return lua_type(lua, at) == LUA_TSTRING;
    case Argument::kTruth:
      return lua_type(lua, at) == LUA_TBOOLEAN;
    default:
      return false;
  }
}

bool CheckAll(lua_State* lua, const Operation& operation, tolua_Error* error) {
  if (operation.self != nullptr && tolua_isusertype(lua, 1, operation.self, 0, error) == 0) {
    return false;
  }
  const int first = operation.first_argument();
  for (int i = 0; i < operation.argument_count; ++i) {
    const bool optional = i >= operation.argument_count - operation.default_count;
    const Argument& argument = operation.arguments[static_cast<size_t>(i)];
    if (!IsPlainly(lua, first + i, argument) && !Check(lua, first + i, argument, optional, error)) {
      return false;
    }
  }
  return tolua_isnoobj(lua, first + operation.argument_count, error) != 0;
}

/// Upvalues: the operation, and the form to try next.
int RunOperation(lua_State* lua) {
  const auto& operation = Upvalue<Operation>(lua);
  tolua_Error error;
  if (CheckAll(lua, operation, &error)) return operation.call(lua, operation);
  if (lua_isnil(lua, lua_upvalueindex(2))) {
    tolua_error(lua, Message("#ferror in function '%s'.", operation.name).text, &error);
    return 0;
  }
  lua_pushvalue(lua, lua_upvalueindex(2));
  lua_insert(lua, 1);
  lua_call(lua, lua_gettop(lua) - 1, LUA_MULTRET);
  return lua_gettop(lua);
}

void* RecordOf(lua_State* lua, const Field& field) {
  void* record = tolua_tousertype(lua, 1, nullptr);
  if (record == nullptr) {
    tolua_error(lua, Message("invalid 'self' in accessing variable '%s'", field.name).text,
                nullptr);
  }
  return record;
}

void CheckValue(lua_State* lua, int at, const Field& field) {
  tolua_Error error;
  if (!Check(lua, at, field.argument, false, &error)) {
    tolua_error(lua, "#vinvalid type in variable assignment.", &error);
  }
}

int ReadField(lua_State* lua) {
  const auto& field = Upvalue<Field>(lua);
  field.push(lua, RecordOf(lua, field), 0);
  return 1;
}

int WriteField(lua_State* lua) {
  const auto& field = Upvalue<Field>(lua);
  void* record = RecordOf(lua, field);
  CheckValue(lua, 2, field);
  field.store(lua, record, 0, 2);
  return 0;
}

/// Argument 1 is the table that stands for the array, and knows its record.
void* ArrayPlace(lua_State* lua, const Field& field, int* index) {
  lua_pushliteral(lua, ".self");
  lua_rawget(lua, 1);
  void* record = lua_touserdata(lua, -1);
  lua_pop(lua, 1);
  tolua_Error error;
  if (tolua_isnumber(lua, 2, 0, &error) == 0) {
    tolua_error(lua, "#vinvalid type in array indexing.", &error);
  }
  const auto place = ToNumber<int64_t>(lua_tonumber(lua, 2));
  if (place < 0 || place >= field.count) {
    tolua_error(lua, "array indexing out of range.", nullptr);
  }
  *index = static_cast<int>(place);
  return record;
}

int ReadElement(lua_State* lua) {
  const auto& field = Upvalue<Field>(lua);
  int index = 0;
  void* record = ArrayPlace(lua, field, &index);
  field.push(lua, record, index);
  return 1;
}

int WriteElement(lua_State* lua) {
  const auto& field = Upvalue<Field>(lua);
  int index = 0;
  void* record = ArrayPlace(lua, field, &index);
  CheckValue(lua, 3, field);
  field.store(lua, record, index, 3);
  return 0;
}

template <typename T>
void PushClosure(lua_State* lua, lua_CFunction function, const T& upvalue) {
  lua_pushlightuserdata(lua, const_cast<T*>(&upvalue));
  lua_pushcclosure(lua, function, 1);
}

/// Sets a name in one of the tables that hold a class's readers (".get") and writers (".set"). The
/// value is on the stack, and leaves it.
void SetAccess(lua_State* lua, const char* table, const char* name) {
  lua_pushstring(lua, table);
  lua_rawget(lua, -3);
  if (!lua_istable(lua, -1)) {
    lua_pop(lua, 1);
    lua_newtable(lua);
    lua_pushstring(lua, table);
    lua_pushvalue(lua, -2);
    lua_rawset(lua, -5);
  }
  lua_pushstring(lua, name);
  lua_pushvalue(lua, -3);
  lua_rawset(lua, -3);
  lua_pop(lua, 2);
}

/// The metatable of a table that stands for the array when a script reads the field.
void PushArray(lua_State* lua, const Field& field) {
  lua_newtable(lua);
  PushClosure(lua, ReadElement, field);
  lua_setfield(lua, -2, "__index");
  PushClosure(lua, WriteElement, field);
  lua_setfield(lua, -2, "__newindex");
}

}  // namespace

int FailWithoutSelf(lua_State* lua, const char* operation) {
  tolua_error(lua, Message("invalid 'self' in function '%s'", operation).text, nullptr);
  return 0;
}

void AddOperations(lua_State* lua, std::span<const Operation> operations) {
  // The last form of a name comes first: those before it lead there when they do not fit.
  const char* next = "";
  for (size_t i = operations.size(); i-- > 0;) {
    const Operation& operation = operations[i];
    lua_pushstring(lua, operation.name);
    lua_pushlightuserdata(lua, const_cast<Operation*>(&operation));
    if (std::string_view(next) == operation.name) {
      lua_pushstring(lua, operation.name);
      lua_rawget(lua, -4);
    } else {
      lua_pushnil(lua);
    }
    lua_pushcclosure(lua, RunOperation, 2);
    lua_rawset(lua, -3);
    next = operation.name;
  }
}

void AddFields(lua_State* lua, std::span<const Field> fields) {
  for (const Field& field : fields) {
    if (field.count > 0) {
      PushArray(lua, field);
      SetAccess(lua, ".get", field.name);
      continue;
    }
    PushClosure(lua, ReadField, field);
    SetAccess(lua, ".get", field.name);
    if (field.store == nullptr) continue;
    PushClosure(lua, WriteField, field);
    SetAccess(lua, ".set", field.name);
  }
}

void BeginClass(lua_State* lua, const char* table, const char* type, const char* base) {
  tolua_cclass(lua, table, type, base != nullptr ? base : "", tolua_default_collect);
  tolua_beginmodule(lua, table);
}

void BeginModule(lua_State* lua, const char* name) {
  tolua_module(lua, name, 0);
  tolua_beginmodule(lua, name);
}

}  // namespace pelmo::script
