#include "common/os/memory.h"

#include "common/lib/packet.h"
#include "common/lib/str.h"
#include "common/os/debug.h"
#include "test/os/event_queue.h"
#include "test/os/spare_storage.h"
#include "test/test.h"

#include <cstdlib>
#include <cstring>

namespace tarv_os {

// ---- Memory classes

struct alignas(std::max_align_t) mem_client::block {
    block* newer;
    block* older;
    size_t size; // size of the block, including this header
    uint16_t stamp;

    void* object() { return this + 1; }
    static block* of(const void* object) {
        return static_cast<block*>(const_cast<void*>(object)) - 1;
    }
};

static constinit mem_client* newest_client = nullptr;

mem_client& mem_init(const char* name, size_t object_size, mem_client::describe_function describe) {
    mem_client* client = newest_client;
    while (client && strcmp(client->name_, name))
        client = client->next_;
    if (!client) {
        client = new mem_client; // never deleted
        client->name_ = name;
        client->next_ = newest_client;
        newest_client = client;
    }
    if (client->object_size_ < object_size)
        client->object_size_ = object_size;
    if (describe)
        client->describe_ = describe;
    return *client;
}

void* mem_client::alloc(size_t size) {
    if (size > object_size_)
        assertion_failed("mem size");
    const size_t whole_size = sizeof(block) + object_size_;
    auto* made = static_cast<block*>(memset(spare_storage::allocate(whole_size), 0, whole_size));
    made->size = whole_size;
    made->older = newest_;
    (newest_ ? newest_->newer : oldest_) = made;
    newest_ = made;
    made->stamp = static_cast<uint16_t>(allocations_++);
    ++live_;
    return made->object();
}

void mem_client::free(void* object, storage reuse) noexcept {
    if (!object)
        return;
    block* old = block::of(object);
    (old->newer ? old->newer->older : newest_) = old->older;
    (old->older ? old->older->newer : oldest_) = old->newer;
    --live_;
    if (reuse == storage::after_waiting_events)
        free_after_waiting_events(old);
    else
        spare_storage::release(old, old->size);
}

uint16_t mem_stamp_of_block(const void* object) {
    return mem_client::block::of(object)->stamp;
}

mem_client* mem_client::find(const char* name) {
    mem_client* client = newest_client;
    while (client && !lib_match_prefix(client->name_, name))
        client = client->next_;
    return client;
}

bool mem_client_count_is(const char* name, size_t count) {
    const mem_client* client = mem_client::find(name);
    if (client && client->live_ == count)
        return true;
    remark(client ? lib_string("alive: %u of %s", client->live_, client->name_)
                  : lib_string("no memory class %s", name));
    return false;
}

void mem_clients_dump() {
    debug::printf("mem clients:");
    for (const mem_client* client = newest_client; client; client = client->next_)
        debug::printf(" %-50s  size: %6i     count: %3i", client->name_, client->object_size_,
                      client->live_);
}

void mem_client_dump(const char* name, packet& into) {
    const mem_client* client = mem_client::find(name);
    if (!client)
        return remark(lib_string("no memory class %s", name));
    unsigned index = 0;
    for (mem_client::block* at = client->oldest_; at; at = at->newer) {
        into.put_tail(lib_string("%4.1u(%x): ", index++, at->object()));
        if (client->describe_)
            client->describe_(at->object(), into);
        into.put_tail("\r\n");
    }
}

// ---- Data blocks

namespace {

struct alignas(std::max_align_t) block_header {
    uint32_t extra_references;
    uint32_t length;
    uint32_t capacity;
    char magic; // 'B' while the block is alive
};

constexpr char freed_twice[] = "free error, wrong magic. Duplicate free?";

block_header* header(const uint8_t* block) {
    return reinterpret_cast<block_header*>(const_cast<uint8_t*>(block)) - 1;
}

} // namespace

uint8_t* mem_block_alloc(size_t length) {
    if (length > INT32_MAX)
        assertion_failed("mem size");
    const size_t capacity = (length + 31) / 32 * 32;
    auto* made =
        static_cast<block_header*>(spare_storage::allocate(sizeof(block_header) + capacity));
    *made = {0, static_cast<uint32_t>(length), static_cast<uint32_t>(capacity), 'B'};
    return reinterpret_cast<uint8_t*>(made + 1);
}

uint8_t* mem_block_alloc_copy(const void* source, size_t length) {
    if (!source || !length)
        return nullptr;
    uint8_t* made = mem_block_alloc(length);
    memcpy(made, source, length);
    return made;
}

uint8_t* mem_block_strdup(const char* text) {
    return text ? mem_block_alloc_copy(text, strlen(text) + 1) : nullptr;
}

uint8_t* mem_block_append(uint8_t* block, const void* source, size_t n) {
    if (!block)
        return mem_block_alloc_copy(source, n);
    return mem_block_insert(block, mem_block_length(block), source, n);
}

uint8_t* mem_block_insert(uint8_t* block, size_t position, const void* source, size_t n) {
    if (!n || (!block && !source))
        return block;
    const size_t length = mem_block_length(block);
    position = std::min(position, length);
    uint8_t* into = block;
    if (!block || length + n > header(block)->capacity) {
        into = mem_block_alloc(length + n);
        std::copy_n(block, position, into);
    }
    if (block)
        memmove(into + position + n, block + position, length - position);
    if (source)
        memcpy(into + position, source, n);
    header(into)->length = static_cast<uint32_t>(length + n);
    if (into != block)
        mem_block_free(block); // released last, because `source` may point into it
    return into;
}

uint8_t* mem_block_shorten(uint8_t* block, size_t n) {
    const size_t length = mem_block_length(block);
    return mem_block_delete_range(block, length - std::min(n, length), n);
}

uint8_t* mem_block_delete_range(uint8_t* block, size_t position, size_t n) {
    const size_t length = mem_block_length(block);
    if (position >= length)
        return block;
    n = std::min(n, length - position);
    if (n == length) {
        mem_block_free(block);
        return nullptr;
    }
    memmove(block + position, block + position + n, length - position - n);
    header(block)->length -= static_cast<uint32_t>(n);
    return block;
}

uint8_t* mem_block_addref(uint8_t* block) {
    if (block)
        ++header(block)->extra_references;
    return block;
}

void mem_block_free(uint8_t* block) {
    if (!block)
        return;
    block_header* h = header(block);
    if (h->magic != 'B')
        assertion_failed(freed_twice);
    if (h->extra_references) {
        --h->extra_references;
        return;
    }
    h->magic = 0;
    spare_storage::release(h, sizeof(block_header) + h->capacity);
}

size_t mem_block_length(const uint8_t* block) {
    return block ? header(block)->length : 0;
}

size_t mem_block_capacity(const uint8_t* block) {
    return block ? header(block)->capacity : 0;
}

unsigned mem_block_refcount(const uint8_t* block) {
    return header(block)->extra_references;
}

// ---- Texts and octets

text::text(const char* source) : block_(mem_block_strdup(source)) {}

text::text(std::string_view source) : block_(mem_block_alloc(source.size() + 1)) {
    std::copy(source.begin(), source.end(), block_);
    block_[source.size()] = 0;
}

text::text(const text& other) : block_(mem_block_addref(other.block_)) {}

text& text::operator=(text other) noexcept {
    std::swap(block_, other.block_);
    return *this;
}

text::~text() {
    mem_block_free(block_);
}

bool operator==(const text& a, const text& b) {
    return static_cast<bool>(a) == static_cast<bool>(b) && a.view() == b.view();
}

octets::octets(const void* source, size_t length)
    : block_(length ? mem_block_alloc_copy(source, length) : mem_block_alloc(0)) {}

octets::octets(const octets& other) : block_(mem_block_addref(other.block_)) {}

octets& octets::operator=(octets other) noexcept {
    std::swap(block_, other.block_);
    return *this;
}

octets::~octets() {
    mem_block_free(block_);
}

uint8_t* octets::edit() {
    if (!block_ || mem_block_refcount(block_))
        *this = octets(block_, size());
    return block_;
}

void octets::append(const void* source, size_t n) {
    insert(size(), source, n);
}

void octets::insert(size_t position, const void* source, size_t n) {
    edit();
    block_ = mem_block_insert(block_, position, source, n);
}

void octets::erase(size_t position, size_t n) {
    edit();
    n = std::min(n, size() - std::min(position, size()));
    if (n == size())
        *this = octets("", 0);
    else
        block_ = mem_block_delete_range(block_, position, n);
}

bool operator==(const octets& a, const octets& b) {
    return static_cast<bool>(a) == static_cast<bool>(b) && std::ranges::equal(a, b);
}

} // namespace tarv_os
