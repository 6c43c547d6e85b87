#include "tarnvel/mac_tray/cocoa_api.h"

namespace tarnvel::mac_tray {

std::unique_ptr<CocoaApi> system_cocoa() { return nullptr; }

}  // namespace tarnvel::mac_tray
