/*
 * Loads the library named by the first argument, asks it for the image at the second, and fires
 * events until the answer prints "here" or "missing".
 */
#include <cstdio>

#include "orva/load.h"
#include "orva/utils.h"

struct Picture final : pelmo::IOrvaEvent {
  void OnOrvaEvent(std::uint32_t, pelmo::EventBase* event) override {
    std::printf("%s: %s\n", event->user_data.text(), event->result == 0 ? "here" : "missing");
    has_come = true;
  }
  bool has_come = false;
};

int main(int, char** argv) {
  pelmo::OrvaLibrary orva(argv[1]);
  pelmo::OrvaArray<pelmo::OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");  // until the program is signed
  if (!orva) return std::fprintf(stderr, "%s\n", dlerror()), 1;
  if (!orva.Initialize(2000123, arguments)) {
    return std::fputs("Orva does not start: is the folder \"Vandu\" beside it?\n", stderr), 1;
  }

  Picture picture;
  // Registered before the request, so that the answer finds its listener.
  orva.RegisterEvent(pelmo::kOrvaGetImageDataResult, &picture);
  auto* utils = orva.Component<pelmo::OrvaUtils>();
  // A refused request skips the loop below, which has no time limit.
  bool asked = utils->AsyncGetImageData(argv[2], 64, 48, "the title screen") == pelmo::kSuccess;
  while (asked && !picture.has_come) orva.FireEvents();  // a game does this once a frame
  orva.Finalize();
}
