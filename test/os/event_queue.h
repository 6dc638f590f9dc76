// The part of the event queue that memory classes use.
#pragma once

namespace tarv_os {

// Frees storage from malloc once every event that is now queued has been handled.
void free_after_waiting_events(void* storage) noexcept;

} // namespace tarv_os
