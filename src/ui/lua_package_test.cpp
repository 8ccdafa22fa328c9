#include "ui/lua_package.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "contract/vandu.h"
#include "lua/lua.h"
#include "ui/script/binder.h"
#include "ui/script/text_functions.h"

namespace pelmo {
namespace {

/// A control that records the calls of scripts.
struct Button final : Vandu::ITinyButton {
  void Move(Vandu::RECT area, int32_t mode) override { Note("Move/2", area.right + mode); }
  void Move(Vandu::RECT area) override { Note("Move/1", area.right); }
  void SetCaption(const char16_t* text) override { caption = text; }
  const char16_t* GetCaption() override { return caption.c_str(); }
  Vandu::RECT GetRect(int32_t) override { return {1, 2, 3, 4}; }
  uint32_t GetControlID() override { return 4294967295; }
  void ResizeByChildren(int32_t mode) override { Note("Resize", mode); }
  int32_t SendWindowsMessage(int32_t, int32_t, int32_t, int32_t& result) override {
    result += 1;
    return -5;
  }

  void Note(const char* operation, int64_t number) {
    calls.push_back(operation + (" " + std::to_string(number)));
  }
  std::u16string caption;
  std::vector<std::string> calls;
};

struct Numbers final : Vandu::IVariableParam {
  int32_t SetValue(int32_t, float value) override { return value == 2.5f ? 1 : 0; }
  int32_t SetValue(int32_t, const char16_t*) override { return 2; }
  int32_t SetIntValue(int32_t, int32_t value) override { return value; }
};

class LuaPackage : public testing::Test {
 protected:
  LuaPackage() {
    EXPECT_TRUE(OpenLua());
    luaL_openlibs(lua_);
    RegisterTextFunctions(lua_);
    RegisterQmfUiLuaPackage(lua_);
    tolua_pushusertype(lua_, static_cast<Vandu::ITinyButton*>(&button_), "Vandu::ITinyButton");
    lua_setglobal(lua_, "button");
    tolua_pushusertype(lua_, static_cast<Vandu::IVariableParam*>(&numbers_),
                       "Vandu::IVariableParam");
    lua_setglobal(lua_, "numbers");
  }
  ~LuaPackage() override { lua_close(lua_); }

  /// The values of an expression as texts with " " between them, or its error.
  std::string Run(const std::string& expression) {
    const std::string script = "local r = {pcall(function() return " + expression +
                               " end)} for i = 1, #r do r[i] = tostring(r[i]) end "
                               "return table.concat(r, ' ', 2)";
    if (luaL_dostring(lua_, script.c_str()) != 0) return "script: " + Top();
    return Top();
  }

  std::string Top() {
    const std::string text = luaL_optstring(lua_, -1, "");
    lua_pop(lua_, 1);
    return text;
  }

  lua_State* lua_ = OpenLua() ? luaL_newstate() : nullptr;
  Button button_;
  Numbers numbers_;
};

TEST_F(LuaPackage, CallsTheFormThatFitsTheArguments) {
  Run("button:Move(button:GetRect(0), 7)");
  Run("button:Move(button:GetRect(0))");
  Run("button:ResizeByChildren()");
  Run("button:ResizeByChildren(-2.9)");
  EXPECT_EQ(button_.calls,
            (std::vector<std::string>{"Move/2 10", "Move/1 3", "Resize 0", "Resize -2"}));
}

TEST_F(LuaPackage, HandsOverArgumentsAndResults) {
  const std::pair<std::string, std::string> cases[] = {
      {"button:GetControlID()", "4294967295"},
      {"button:SendWindowsMessage(1, 2, 3, 4)", "-5 5"},
      {"numbers:SetValue(1, 2.5)", "1"},
      {"numbers:SetValue(1, (U8toCUIStr('x')))", "2"},
      {"numbers:SetIntValue(1, 4294967295)", "-1"},
      {"numbers:SetIntValue(1, 0/0)", "0"},
      {"button:SetCaption((U8toCUIStr('né 😀')))", ""},
      {"CUIStrtoU8(button:GetCaption())", "né 😀"},
      {"CUIStrtoU8(select(2, U8toCUIStr('second')))", "second"},
      {"NewStr(4) == '\\255\\255\\255'", "true"},
      {"Vandu.INVALID_IMAGE_ID", "4294967295"},
      {"Vandu.IUIScriptManager.ESL_LUA + Vandu.ITMenuItem.EIT_SEPARATOR + TRUE", "2"},
      {"Vandu.ESL_LUA or Vandu.EIT_STRING or Vandu.EIT_SEPARATOR or 'none'", "none"},
      {"obsu_hvb.qmf_ui.QMF_UI_INIT", "65540"},
      {"obsu_hvb.qmf_ui.GetQMFUI():ExecuteLua(nil, 'x')", "false  x"},
  };
  for (const auto& [script, result] : cases) EXPECT_EQ(Run(script), result) << script;
}

TEST_F(LuaPackage, RefusesWhatDoesNotFit) {
  const std::pair<std::string, std::string> cases[] = {
      {"button.GetControlID()",
       "error in function 'GetControlID'.\n     argument #1 is "
       "'[no object]'; 'Vandu::IControl' expected.\n"},
      {"button:SetCaption('x')",
       "error in function 'SetCaption'.\n     argument #2 is 'string'; "
       "'LPCWSTR' expected.\n"},
      {"button:GetControlID(1)",
       "error in function 'GetControlID'.\n     argument #2 is 'number'; "
       "'[no object]' expected.\n"},
      {"Vandu.IControl.GetControlID(nil)", "invalid 'self' in function 'GetControlID'"},
      {"NewStr(0)", "error in function 'NewStr'. size(0)<=0"},
      {"UIStrtoU8(nil)", "error in function 'UIStrtoU8'. tolua_tousertype is null."},
  };
  for (const auto& [script, error] : cases) {
    EXPECT_THAT(Run(script), testing::HasSubstr(error)) << script;
  }
}

TEST_F(LuaPackage, KeepsRecordsInTheirBounds) {
  ASSERT_EQ(luaL_dostring(lua_,
                          "list = Vandu.MarqueeMsgList() "
                          "list.astEntryList[19].szLinkUrl = ('a'):rep(3000)"),
            0);
  EXPECT_EQ(Run("#list.astEntryList[19].szLinkUrl"), "2047");
  EXPECT_EQ(Run("list.astEntryList[0].szContent == ''"), "true");
  ASSERT_EQ(luaL_dostring(lua_, "list.astEntryList[19].szLinkUrl = nil"), 0);
  EXPECT_EQ(Run("list.astEntryList[19].szLinkUrl == ''"), "true");
  EXPECT_THAT(Run("list.astEntryList[20]"), testing::HasSubstr("array indexing out of range."));
  EXPECT_THAT(Run("list.astEntryList.x"), testing::HasSubstr("invalid type in array indexing."));
}

}  // namespace
}  // namespace pelmo
