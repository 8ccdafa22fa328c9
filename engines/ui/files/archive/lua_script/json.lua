-- Reads the flat JSON objects of the library, whose members are texts: {"url":"..."}.

json = {}

local short = {b = "\b", f = "\f", n = "\n", r = "\r", t = "\t"}

local function unescape(text)
  return (text:gsub("\\(.)(%x?%x?%x?%x?)", function(c, digits)
    if c ~= "u" then return (short[c] or c) .. digits end
    local code = tonumber(digits, 16)  -- a control character
    return code and code < 0x80 and code ~= 0 and string.char(code) or ""
  end))
end

function json.decode(text)
  local object = {}
  local at = text:match("^%s*{()")
  while at do
    local key, value, next = text:match('^%s*"([^"]*)"%s*:%s*"()', at)
    if not key then break end
    local from = value
    local stop = from
    while text:sub(stop, stop) ~= '"' do  -- the quote behind which the value ends
      if stop > #text then return object end
      stop = stop + (text:sub(stop, stop) == "\\" and 2 or 1)
    end
    object[key] = unescape(text:sub(from, stop - 1))
    at = text:match("^%s*,()", stop + 1)
  end
  return object
end
