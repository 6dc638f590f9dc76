// Allocator for lists, sets and maps whose elements count as objects of a memory class:
//
//     std::list<trunk_line, counted_as<"dectmaster_trunk_cfg", trunk_line>> lines;
#pragma once

#include "common/os/memory.h"

namespace tarv_os {

struct memory_class_name {
    consteval memory_class_name(const char* name) {
        for (size_t i = 0; name[i]; ++i)
            text[i] = name[i];
    }
    char text[48] = {};
};

// Use this only for containers that allocate one node per element.
template <memory_class_name name, class T>
struct counted_as {
    using value_type = T;
    template <class U>
    struct rebind {
        using other = counted_as<name, U>;
    };

    counted_as() = default;
    template <class U>
    counted_as(const counted_as<name, U>&) {}

    T* allocate(size_t) { return static_cast<T*>(memory_client.alloc(sizeof(T))); }
    void deallocate(T* node, size_t) noexcept { memory_client.free(node); }
    friend bool operator==(const counted_as&, const counted_as&) { return true; }

private:
    static inline mem_client& memory_client = mem_init(name.text, sizeof(T));
};

} // namespace tarv_os
