/*
 * Keeps the pages by number and the lent pictures by address, and routes the program's events and
 * its end to the pages. `Lend` records a picture and `ReleaseFrame` hands it back to its page.
 * Events, losses and returns reach a page through a shared pointer after the mutex is released, so
 * `Remove` may run meanwhile.
 */
#include "system.h"

#include <string>
#include <utility>
#include <vector>

#include "codec/encoding.h"

namespace web {

System& System::Instance() {
  // Never destroyed, so it stays valid while static destructors run at exit.
  static System& system = *new System;
  return system;
}

System::System()
    : program_(
          [this](const Json::Value& event) {
            const Json::Value& number = event["control"];
            const auto page = number.isUInt() ? Find(number.asUInt()) : nullptr;
            if (page) page->OnEvent(event);
          },
          [this](uint32_t run) {
            // A copy, so that a page may call back into this object from `OnLost` without a
            // deadlock.
            std::vector<std::shared_ptr<Page>> pages;
            {
              std::lock_guard lock(mutex_);
              for (const auto& [number, page] : pages_) pages.push_back(page);
            }
            for (const auto& page : pages) page->OnLost(run);
          }) {}

std::shared_ptr<Page> System::Find(uint32_t page) {
  std::lock_guard lock(mutex_);
  const auto found = pages_.find(page);
  return found != pages_.end() ? found->second : nullptr;
}

void System::Initialize(const char16_t* folder, const char16_t* process) {
  program_.SetPath(pelmo::WideToUtf8(folder) + "\\" + pelmo::WideToUtf8(process));
}

WebRender::IXBlinkWebBrowser* System::CreatePage(uint32_t web_id, const char16_t* url,
                                                 WebRender::WebRect view, uint32_t style,
                                                 uint32_t) {
  std::string address = pelmo::WideToUtf8(url);
  if (!IsWebAddress(address) || !IsPictureSize(view)) return nullptr;
  auto page = std::make_shared<Page>(&program_, web_id, std::move(address), view, style);
  {
    std::lock_guard lock(mutex_);
    pages_[page->number()] = page;
  }
  // The map owns the page; the plain pointer is good until `Remove`.
  return page.get();
}

bool System::Lend(uint32_t page, Frame frame) {
  const void* bits = frame->bytes().data();
  std::lock_guard lock(mutex_);
  // When the address is already lent, `try_emplace` keeps the old entry and answers false.
  return lent_.try_emplace(bits, std::move(frame), page).second;
}

void System::ReleaseFrame(const void* bits) {
  // Lives to the end of the function, so the picture still exists during `OnReturned`.
  Lent lent;
  {
    std::lock_guard lock(mutex_);
    const auto found = lent_.find(bits);
    if (found == lent_.end()) return;
    lent = std::move(found->second);
    lent_.erase(found);
  }
  if (const auto page = Find(lent.page)) page->OnReturned(bits);
}

void System::Remove(uint32_t page) {
  std::shared_ptr<Page> removed;  // destroyed without the lock
  {
    std::lock_guard lock(mutex_);
    const auto found = pages_.find(page);
    if (found == pages_.end()) return;
    removed = std::move(found->second);
    pages_.erase(found);
    // Only the last page stops the program. `Stop` calls the end callback, which takes this mutex,
    // so the lock must be gone by then.
    if (!pages_.empty()) return;
  }
  program_.Stop();
}

}  // namespace web

extern "C" __attribute__((visibility("default"))) WebRender::IWebRenderSystem*
GetWebRenderInterface() {
  return &web::System::Instance();
}
