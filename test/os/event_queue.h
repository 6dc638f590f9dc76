// The part of the event queue that memory classes use.
#pragma once

namespace tarv_os {

// Calls free() for the storage after all events that are in the queue now have been handled.
void free_after_waiting_events(void* storage) noexcept;

} // namespace tarv_os
