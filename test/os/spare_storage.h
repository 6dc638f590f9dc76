// Reuses the storage of deleted small objects for new ones of similar size, because such objects
// are created and deleted by the million.
#pragma once

#include <array>
#include <cstdlib>
#include <new>
#include <utility>

namespace tarv_os {

#if defined(__SANITIZE_ADDRESS__)
constexpr bool storage_is_quarantined = true; // the sanitizer must see every free()
#else
constexpr bool storage_is_quarantined = false;
#endif

class spare_storage {
public:
    static void* allocate(size_t size) { // the result may also be released with std::free()
        const size_t steps = steps_for(size);
        if (steps < spares_.size() && spares_[steps])
            return std::exchange(spares_[steps], spares_[steps]->next_);
        if (void* made = std::malloc(steps * step))
            return made;
        throw std::bad_alloc();
    }
    // `size` must be the one passed to allocate().
    static void release(void* storage, size_t size) noexcept {
        const size_t steps = steps_for(size);
        if (storage_is_quarantined || steps >= spares_.size())
            return std::free(storage);
        spares_[steps] = new (storage) spare_storage{spares_[steps]};
    }

private:
    static constexpr size_t step = 32;
    static size_t steps_for(size_t size) { return (size + step - 1) / step; }

    explicit spare_storage(spare_storage* next) : next_(next) {}

    spare_storage* next_;
    static std::array<spare_storage*, 32> spares_;
};
inline constinit std::array<spare_storage*, 32> spare_storage::spares_{};

} // namespace tarv_os
