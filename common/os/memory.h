// Named memory classes, whose live objects scripts count; shared data blocks; and texts and octet
// strings stored in them.
#pragma once

#include "common/lib/bytes.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

namespace tarv_os {

class packet;
class serial;

// ---- Memory classes

// A memory class: counts the live objects of all C++ classes registered under its name.
class mem_client {
public:
    using describe_function = void (*)(const void* object, packet& into);

    void* alloc(size_t size); // zeroed storage for one object

    // The storage of a serial is not reused while older events wait in the queue: a new object at
    // the same address would be mistaken for the sender of an old event.
    enum class storage { at_once, after_waiting_events };
    void free(void* object, storage reuse = storage::at_once) noexcept;

    const char* name() const { return name_; }
    size_t object_size() const { return object_size_; }
    size_t live() const { return live_; }

private:
    friend mem_client& mem_init(const char*, size_t, describe_function);
    friend bool mem_client_count_is(const char* name, size_t count);
    friend void mem_clients_dump();
    friend void mem_client_dump(const char* name, packet& into);
    friend uint16_t mem_stamp_of_block(const void* object);

    struct block;
    static mem_client* find(const char* name);

    const char* name_ = nullptr;
    size_t object_size_ = 0;
    describe_function describe_ = nullptr;
    block* newest_ = nullptr;
    block* oldest_ = nullptr;
    size_t live_ = 0;
    uint32_t allocations_ = 0;
    mem_client* next_ = nullptr; // the memory class registered before this one
};

// Returns the memory class of that name, which lives until the program ends. Registering it again
// raises its object size.
mem_client& mem_init(const char* name, size_t object_size,
                     mem_client::describe_function describe = nullptr);

// Upper-case letters in `name` also match lower-case ones.
bool mem_client_count_is(const char* name, size_t count);
void mem_clients_dump();
void mem_client_dump(const char* name, packet& into);

// Returns the number of the object's allocation within its memory class, modulo 65536. The object
// must come from a memory class.
uint16_t mem_stamp_of_block(const void* object);

template <class T>
uint16_t mem_stamp(const T* object) {
    if constexpr (std::is_polymorphic_v<T>)
        return mem_stamp_of_block(dynamic_cast<const void*>(object));
    else
        return mem_stamp_of_block(object);
}

// Allocates the objects of a C++ class from a named memory class, which exists from program start.
// Use inside the class: MEM_CLASS(sip_call, "sip_call"). A derived class needs its own line.
#define MEM_CLASS(type, name) MEM_CLASS_DESCRIBED(type, name, nullptr)

// Like MEM_CLASS, with a function that describes a live object in dumps.
#define MEM_CLASS_DESCRIBED(type, name, describe)                                                  \
    static ::tarv_os::mem_client& memory_client() {                                                \
        static ::tarv_os::mem_client& client = ::tarv_os::mem_init(name, sizeof(type), describe);  \
        return client;                                                                             \
    }                                                                                              \
    static void* operator new(size_t size) {                                                       \
        (void)::tarv_os::mem_class_at_start<type>::client;                                         \
        return memory_client().alloc(size);                                                        \
    }                                                                                              \
    static void operator delete(void* object) noexcept {                                           \
        memory_client().free(object, std::is_base_of_v<::tarv_os::serial, type>                    \
                                         ? ::tarv_os::mem_client::storage::after_waiting_events    \
                                         : ::tarv_os::mem_client::storage::at_once);               \
    }

// Registers a class before main() runs, even if it is never used.
template <class T>
struct mem_class_at_start {
    static inline mem_client& client = T::memory_client();
};

// ---- Data blocks

// Reference-counted bytes with a small header in front, from which texts, octets and packets are
// built. Use those instead. Functions take and return pointers to the data; null is a valid empty
// block.

uint8_t* mem_block_alloc(size_t length);
uint8_t* mem_block_alloc_copy(const void* source, size_t length);
uint8_t* mem_block_strdup(const char* text);
uint8_t* mem_block_append(uint8_t* block, const void* source, size_t n);
uint8_t* mem_block_insert(uint8_t* block, size_t position, const void* source, size_t n);
uint8_t* mem_block_shorten(uint8_t* block, size_t n);
uint8_t* mem_block_delete_range(uint8_t* block, size_t position, size_t n);
uint8_t* mem_block_addref(uint8_t* block);
void mem_block_free(uint8_t* block);
size_t mem_block_length(const uint8_t* block);
size_t mem_block_capacity(const uint8_t* block);
unsigned mem_block_refcount(const uint8_t* block); // references beyond the first

// A string that its copies share. It can be none, which differs from the empty text.
class text {
public:
    text() = default;
    text(const char* source); // a null pointer makes a text that is none
    text(std::string_view source);
    text(const std::string& source) : text(std::string_view(source)) {}
    static text unless_empty(std::string_view source) {
        return source.empty() ? text() : text(source);
    }
    text(const text& other);
    text(text&& other) noexcept : block_(other.block_) { other.block_ = nullptr; }
    text& operator=(text other) noexcept;
    ~text();

    explicit operator bool() const { return block_ != nullptr; } // false if the text is none
    const char* c_str() const { return block_ ? reinterpret_cast<const char*>(block_) : ""; }
    const char* or_null() const { return reinterpret_cast<const char*>(block_); }
    size_t size() const { return block_ ? mem_block_length(block_) - 1 : 0; }
    bool empty() const { return size() == 0; }
    std::string_view view() const { return {c_str(), size()}; }
    operator std::string_view() const { return view(); }

    // None equals only none. The operators are friends defined here so that they don't affect
    // comparisons of other types.
    friend bool operator==(const text& a, const text& b);
    friend bool operator==(const text& a, std::string_view b) { return a && a.view() == b; }
    friend bool operator==(const text& a, const char* b) {
        return b ? a == std::string_view(b) : !a;
    }

private:
    uint8_t* block_ = nullptr; // ends with a zero byte
};

// A string of bytes. Copies share its memory until they change. "None" differs from an empty one.
class octets {
public:
    octets() = default;
    octets(const void* source, size_t length);
    explicit octets(byte_view source) : octets(source.data(), source.size()) {}
    octets(const octets& other);
    octets(octets&& other) noexcept : block_(other.block_) { other.block_ = nullptr; }
    octets& operator=(octets other) noexcept;
    ~octets();

    explicit operator bool() const { return block_ != nullptr; }
    const uint8_t* data() const { return block_; }
    size_t size() const { return mem_block_length(block_); }
    bool empty() const { return size() == 0; }
    uint8_t operator[](size_t i) const { return block_[i]; }
    const uint8_t* begin() const { return data(); }
    const uint8_t* end() const { return data() + size(); }

    uint8_t* edit(); // returns the bytes for writing, after copying shared ones
    void append(const void* source, size_t n);
    void insert(size_t position, const void* source, size_t n);
    void erase(size_t position, size_t n);

private:
    uint8_t* block_ = nullptr;
};

bool operator==(const octets& a, const octets& b);

} // namespace tarv_os
