// A game with other versions of the library's own libraries, which keeps them apart as README.md
// says. sandbox/local_platform.py runs this program:
//
//   own_libraries_test LIBRARY WEB
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <memory>
#include <string>

#include "../examples/game.h"
#include "orva/download.h"
#include "orva/utils.h"
#include "person.h"

// Functions of the game. The process ends if the library or one of its engines calls them.
#define GAMES_OWN(name) \
  extern "C" __attribute__((visibility("default"))) void name() { abort(); }
GAMES_OWN(curl_easy_init)
GAMES_OWN(curl_getenv)
GAMES_OWN(curl_url)
GAMES_OWN(ERR_clear_error)
GAMES_OWN(OPENSSL_init_ssl)
GAMES_OWN(SSL_CTX_new)
GAMES_OWN(SSL_CTX_set1_cert_store)
GAMES_OWN(X509_STORE_new)
GAMES_OWN(_ZN4Json5ValueC1ERKS0_)
GAMES_OWN(_ZN4Json5ValueD1Ev)

namespace pelmo {
namespace {

std::string library, web;

struct Download final : IDownload_mgr_event {
  void OnDownloadResult(uint32_t, OrvaGameID, const OrvaBaseString&, const OrvaBaseString&,
                        uint32_t error, bool, uint64_t, uint64_t) override {
    result = error;
  }
  uint32_t result = UINT32_MAX;
};

TEST(OwnLibraries, AreKeptApartFromThoseOfTheLibrary) {
  ASSERT_NE(environ, nullptr);  // the program has a copy of it, where the library doesn't find it
  ASSERT_NE(dlopen(OWN_CURL, RTLD_NOW), nullptr) << dlerror();
  ASSERT_NE(dlopen(library.c_str(), RTLD_NOW | RTLD_DEEPBIND), nullptr) << dlerror();
  // As if a script had started the game with this variable. The library's own programs need GTK.
  const std::string folder = library + ".own";
  std::filesystem::create_directory(folder);
  std::filesystem::create_symlink(OWN_CURL, folder + "/libgtk-3.so.0");
  setenv("LD_LIBRARY_PATH", folder.c_str(), 1);
  const OrvaLibrary orva(library.c_str());
  ASSERT_TRUE(Start(orva));

  Answer<OrvaGetImageDataResult> picture(orva);
  const std::string address = "https" + web.substr(web.find(':')) + "/pictures/title.png";
  EXPECT_TRUE(
      picture.To(orva.Component<OrvaUtils>()->AsyncGetImageData(address.c_str(), 64, 48, "")));

  const auto download = std::make_shared<Download>();
  auto* downloads = orva.Component<Download_mgr>();
  downloads->RegisterEventHandler(download);
  const std::string file = "https" + web.substr(web.find(':')) + "/files/3000000/music";
  ASSERT_NE(downloads->download(file.c_str(), (library + ".music").c_str(), kGameId, 0, 0),
            kNoDownloadTask);
  PlayUntil(orva, [&] { return download->result != UINT32_MAX; });
  EXPECT_EQ(download->result, 0u);

  const Person person("Welcome back", Keys("key Return"));
  Answer<OrvaLoginResult> sign_in(orva);
  EXPECT_TRUE(sign_in.To(orva.PlatformFactory()->LoginHelper()->AsyncPelmoLogin(0, "")));
  orva.Finalize();
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  pelmo::library = argv[1];
  pelmo::web = argv[2];
  return RUN_ALL_TESTS();
}
