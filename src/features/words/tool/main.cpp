// orva-words: makes the platform's word database from a list of words.
#include <cstdio>
#include <fstream>
#include <string>
#include <vector>

#include "platform/file.h"
#include "platform/text.h"
#include "words/uic_checker.h"

int main(int argc, char** argv) {
  if (argc != 3) {
    std::fputs(
        "usage: orva-words LIST FILE\n\nLIST has a word in each line, as UTF-8. Words are found in "
        "all "
        "their forms when\nthey stand there in small letters, simplified characters and without "
        "spaces.\nThe key is the setting keys.words of \"orva.cfg\" beside this program.\n",
        stderr);
    return 2;
  }
  std::ifstream list(argv[1]);
  if (!list) {
    std::fprintf(stderr, "orva-words: %s cannot be read\n", argv[1]);
    return 1;
  }
  std::vector<std::string> words;
  for (std::string line; std::getline(list, line);) {
    const std::string word(pelmo::platform::Trim(line));
    if (!word.empty()) words.push_back(word);
  }
  if (!pelmo::platform::ReplaceFile(argv[2], pelmo::MakeWordDatabase(words))) {
    std::fprintf(stderr, "orva-words: %s cannot be written\n", argv[2]);
    return 1;
  }
  std::printf("%zu words\n", words.size());
}
