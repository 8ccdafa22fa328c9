#include "ui/qmf_ui.h"

namespace pelmo {

Qmf_ui& Qmf_ui::Instance() {
  static Qmf_ui ui;
  return ui;
}

}  // namespace pelmo
