#include "platform/process.h"

#include <algorithm>
#include <random>

#include "platform/error.h"
#include "platform/process_testing.h"
#include "platform/shell_testing.h"
#include "platform/version_note.h"

ORVA_VERSION_NOTE(2, 3, 40, 65535);

namespace pelmo::platform {
namespace {

using ProcessTest = FolderTest;

TEST_F(ProcessTest, KnowsItsFilesAndItsNeighbours) {
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  EXPECT_EQ(ExecutablePath(), PortablePath(program));
  EXPECT_EQ(LibraryPath(), ExecutablePath()) << "linked into the program here";

  const std::string name = "a program with a name of more than 15 letters";
  std::filesystem::copy_file("/bin/sleep", Path(name));
  ChildProcess neighbour(
      [&](const auto&) { return execl(Path(name).c_str(), "sleep", "100", nullptr); });
  EXPECT_FALSE(neighbour.WaitUntilReady()) << "its end of the pipe closes when it starts";
  const auto programs = RunningPrograms();
  EXPECT_EQ(std::ranges::count(programs, name), 1);
  EXPECT_GE(std::ranges::count(programs, program.substr(program.rfind('/') + 1)), 1);
}

TEST_F(ProcessTest, ReadsTheVersionOfAProgramWhateverItsBytes) {
  constexpr std::array<uint16_t, 4> kVersion = {2, 3, 40, 65535};
  EXPECT_EQ(FileVersion(ExecutablePath()), kVersion);
  EXPECT_FALSE(FileVersion("/bin/sleep"));
  EXPECT_EQ(LastError(), kNoVersionBlock);
  EXPECT_FALSE(FileVersion(Path("missing")));
  EXPECT_EQ(LastError(), kFileNotFound);

  const std::string whole = ReadWholeFile(ExecutablePath())->substr(0, 4096);
  std::minstd_rand random(1);
  for (int i = 0; i < 1000; ++i) {
    std::string damaged = whole.substr(0, i % 2 == 0 ? whole.size() : random() % whole.size());
    for (int k = 0; k < 8 && !damaged.empty(); ++k) {
      damaged[random() % std::min<size_t>(damaged.size(), 1200)] = static_cast<char>(random());
    }
    std::filesystem::remove(Path("damaged"));
    auto file = File::Open(Path("damaged"), Access::kWrite, Share::kRead, Disposition::kCreateNew);
    ASSERT_TRUE(file && file->Write(damaged) && file->Close());
    FileVersion(Path("damaged"));
  }
}

TEST_F(ProcessTest, NamesWhoSignedAProgram) {
  const auto run = [&](const std::string& command) {
    return std::system(("cd " + Quoted(folder_) + " && exec 2>/dev/null && " + command).c_str()) ==
           0;
  };
  const std::string sign = "openssl smime -sign -binary -signer cert -inkey key -in game ";
  ASSERT_TRUE(ReplaceFile(Path("game"), "program"));
  ASSERT_TRUE(
      run("openssl req -x509 -newkey rsa:2048 -nodes -keyout key -out cert -utf8 "
          "-subj '/O=House/CN=Gr\xC3\xBCne Spiele/OU=Unit'"));
  const auto signer = [&] { return SignerName(Path("game")).value_or("nobody"); };
  EXPECT_EQ(signer(), "nobody");
  EXPECT_EQ(LastError(), kNoSignature);

  for (const char* form : {"DER", "PEM"}) {
    ASSERT_TRUE(run(sign + "-out game.p7s -outform " + form));
    EXPECT_EQ(signer(), "Gr\xC3\xBCne Spiele") << form;
  }
  ASSERT_TRUE(ReplaceFile(Path("game"), "program, changed"));
  EXPECT_EQ(signer(), "nobody") << "the signature is of other bytes";

  // A signature that brings its own bytes along says nothing about the program.
  ASSERT_TRUE(ReplaceFile(Path("game"), "program"));
  ASSERT_TRUE(run(sign + "-out game.p7s -outform DER -nodetach"));
  ASSERT_TRUE(ReplaceFile(Path("game"), "program, changed"));
  EXPECT_EQ(signer(), "nobody");

  // Asks nobody for a password.
  const std::string enciphered =
      "-----BEGIN PKCS7-----\nProc-Type: 4,ENCRYPTED\n"
      "DEK-Info: AES-256-CBC,00112233445566778899AABBCCDDEEFF\n\nAAAAAAAAAAAAAAAAAAAAAA==\n"
      "-----END PKCS7-----\n";
  for (const std::string& text : {enciphered, std::string(), std::string(5000, '\x30')}) {
    ASSERT_TRUE(ReplaceFile(Path("game.p7s"), text));
    EXPECT_EQ(signer(), "nobody");
  }
}

TEST_F(ProcessTest, ReadsProxiesFromTheEnvironment) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"", "", ""},
      {"http://proxy:3128/", "", "http=proxy:3128"},
      {"user:p%40ss@proxy:3128", "http://[::1]:8080", "http=proxy:3128;https=[::1]:8080"},
      {"socks5://proxy:1080", "proxy:1", "https=proxy:1"},
  };
  for (const auto& [http, https, text] : cases) {
    setenv("http_proxy", http, 1);
    setenv("HTTPS_PROXY", https, 1);
    unsetenv("https_proxy");
    unsetenv("HTTP_PROXY");
    EXPECT_EQ(ReadProxyConfig()->static_text, text);
  }
}

}  // namespace
}  // namespace pelmo::platform
