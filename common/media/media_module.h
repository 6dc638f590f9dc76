// Access to the module "media", for objects that need its settings but no channel.
#pragma once

namespace tarv_os {

class serial;

serial* media_module(); // the instance that all channels use; null when none runs

} // namespace tarv_os
