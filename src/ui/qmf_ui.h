// The host of the platform's windows.
//
// No engine is loaded yet: the library runs without windows of its own, and starts all the same.
#pragma once

namespace pelmo {

class Qmf_ui {
 public:
  static Qmf_ui& Instance();

  /// False when the windows cannot be shown; the library then does not start.
  bool Init() { return true; }
  /// One step of the windows, with the tick in milliseconds.
  void Update(double) {}
  void Uninitialize() {}
};

}  // namespace pelmo
