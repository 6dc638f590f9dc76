// The module "media", for who needs no channel but asks it for its settings.
#pragma once

namespace tarv_os {

class serial;

serial* media_module(); // the instance that all channels use; null when none runs

} // namespace tarv_os
