// The one queue of events, as the memory classes see it.
#pragma once

namespace tarv_os {

// Gives storage from malloc back once every event that waits now has been handled.
void free_after_waiting_events(void* storage) noexcept;

} // namespace tarv_os
