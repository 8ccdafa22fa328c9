// orva-words: makes the platform's word database from a list of words.
#include <cstdio>
#include <fstream>
#include <string>
#include <vector>

#include "codec/encoding.h"
#include "platform/file.h"
#include "platform/text.h"
#include "words/uic_checker.h"

int main(int argc, char** argv) {
  if (argc != 3) {
    std::fputs(
        "usage: orva-words LIST FILE\n\n"
        "LIST has a word in each line, as UTF-8. Words are found in all their forms when\n"
        "they stand there in simplified characters and without spaces.\n"
        "The key is the setting keys.words of \"orva.cfg\" beside this program.\n",
        stderr);
    return 2;
  }
  std::ifstream list(argv[1]);
  if (!list) {
    std::fprintf(stderr, "orva-words: %s cannot be read\n", argv[1]);
    return 1;
  }
  // A character takes two bytes there, so 255 of them make 510, within the 511 bytes that the
  // index accepts; 256 would make 512.
  constexpr size_t kLongestWord = 255;  // in a database: readers ignore what follows a longer one
  std::vector<std::string> words;
  int number = 0;
  for (std::string line; std::getline(list, line);) {
    if (++number == 1 && line.starts_with("\xEF\xBB\xBF")) line.erase(0, 3);  // byte-order mark
    const std::string word(pelmo::platform::Trim(line));
    std::u16string characters;
    if (!pelmo::TryUtf8ToWide(word, &characters) || characters.size() > kLongestWord ||
        characters.find(u'\0') != characters.npos) {  // UTF-16 may look like UTF-8 with zeros
      std::fprintf(stderr, "orva-words: line %d of %s is no UTF-8, or longer than %zu characters\n",
                   number, argv[1], kLongestWord);
      return 1;
    }
    // An empty word would make a record of 12 bytes, the bare frame, at which the index stops
    // reading: the words after it would be lost.
    if (!word.empty()) words.push_back(word);
  }
  // Written only after every line has passed, so a bad line leaves an existing file as it was.
  if (!pelmo::platform::ReplaceFile(argv[2], pelmo::MakeWordDatabase(words))) {
    std::fprintf(stderr, "orva-words: %s cannot be written\n", argv[2]);
    return 1;
  }
  // Repeated words count each time, as each gets a record of its own.
  std::printf("%zu words\n", words.size());
}
