// Web addresses: percent-encoding and queries.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace pelmo {

/// "+" becomes a space, "%2B" a plus sign. False, with the text half done, for a "%" without two
/// hex digits behind it.
bool PercentDecode(std::string* text);

namespace Common {

/// Keeps ASCII letters, digits and "-_.~/".
std::string UrlEncode(std::string_view text);
/// Encodes what may not stand in a request's address as it is: blanks, control characters, quotes,
/// "#", all that is not ASCII. What is encoded already stays.
std::string CompleteUrl(std::string_view url);

/// Adds the pairs behind the first "?", not decoded. The first value of a key stays.
void ParseUrlQuery(std::string_view url, std::map<std::string, std::string>* query);

}  // namespace Common
}  // namespace pelmo
