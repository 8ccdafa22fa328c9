// All pages of the process, and the pictures that the game is reading.
#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "contract/web.h"
#include "page.h"
#include "program.h"

namespace web {

class System final : public WebRender::IWebRenderSystem {
 public:
  static System& Instance();

  void Initialize(const char16_t* folder, const char16_t* process) override;
  WebRender::IXBlinkWebBrowser* CreatePage(uint32_t web_id, const char16_t* url,
                                           WebRender::WebRect view, uint32_t style,
                                           uint32_t) override;
  void ReleaseFrame(const void* bits) override;

  /// Gives a picture to the game. False when the game is still reading it.
  bool Lend(uint32_t page, Frame frame);
  void Remove(uint32_t page);

 private:
  struct Lent {
    Frame frame;
    uint32_t page;
  };

  System();
  std::shared_ptr<Page> Find(uint32_t page);

  Program program_;
  std::mutex mutex_;  // guards the members below
  std::map<uint32_t, std::shared_ptr<Page>> pages_;
  std::map<const void*, Lent> lent_;
};

}  // namespace web
