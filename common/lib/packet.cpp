#include "common/lib/packet.h"

#include "common/lib/format.h"
#include "common/os/debug.h"

#include <algorithm>
#include <cstring>

namespace tarv_os {

// A view of part of a data block, to which it holds one reference. The space before and after it
// may be written only while the block has no other reference.
struct packet::buffer {
    MEM_CLASS(buffer, "buffer")

    uint8_t* block;
    uint8_t* data;
    int length;
    int tail_room;
    std::unique_ptr<buffer> next;
    buffer* previous = nullptr;

    explicit buffer(int n) : block(mem_block_alloc(n)), data(block), length(n) {
        tail_room = static_cast<int>(mem_block_capacity(block)) - n;
    }
    buffer(const buffer& other)
        : block(mem_block_addref(other.block)), data(other.data), length(other.length),
          tail_room(other.tail_room) {}
    ~buffer() { mem_block_free(block); }

    int head_room() const { return static_cast<int>(data - block); }
    bool exclusive() const { return !mem_block_refcount(block); }
    void cut_head(int n) {
        data += n;
        length -= n;
    }
    void cut_tail(int n) {
        length -= n;
        tail_room += n;
    }
};

struct packet::record {
    static void describe(const void* object, packet& into) {
        into.put_tail(static_cast<const record*>(object)->title());
    }
    MEM_CLASS_DESCRIBED(record, "packet", describe)

    std::unique_ptr<buffer> first;
    buffer* last = nullptr;
    int length = 0;
    int32_t sort_key = 0;
    context_t user = 0;
    const char* tag_text = nullptr;
    uint32_t tag_value = 0;
    event held;
    packet next;

    ~record() {
        while (first)
            first = std::move(first->next);
    }

    std::string title() const { return lib_string("%s,%x len=%i", tag_text, tag_value, length); }

    // append() and prepend() leave the packet's length unchanged.
    buffer& append(std::unique_ptr<buffer> made) {
        made->previous = last;
        auto& link = last ? last->next : first;
        link = std::move(made);
        last = link.get();
        return *last;
    }
    buffer& prepend(std::unique_ptr<buffer> made) {
        (first ? first->previous : last) = made.get();
        made->next = std::move(first);
        first = std::move(made);
        return *first;
    }
    std::unique_ptr<buffer> take_first() {
        std::unique_ptr<buffer> taken = std::move(first);
        first = std::move(taken->next);
        (first ? first->previous : last) = nullptr;
        return taken;
    }
    void drop_last() {
        buffer* before = last->previous;
        (before ? before->next : first).reset();
        last = before;
    }
    void share_buffers(const record& from) {
        for (const buffer* b = from.first.get(); b; b = b->next.get())
            append(std::make_unique<buffer>(*b));
        length = from.length;
    }
};

// ---- Making and destroying

packet::packet(const void* bytes, int n, context_t user) {
    ensure_record().user = user;
    const auto* from = static_cast<const uint8_t*>(bytes);
    for (int done = 0; done < n;) {
        const int size = std::min(n - done, piece);
        buffer& b = record_->append(std::make_unique<buffer>(size));
        if (from)
            memcpy(b.data, from + done, size);
        done += size;
    }
    record_->length = std::max(n, 0);
}

packet::packet(byte_view bytes) : packet(bytes.data(), static_cast<int>(bytes.size())) {}

packet::packet(event held) {
    ensure_record().held = std::move(held);
}

packet packet::empty_packet() {
    packet p;
    p.ensure_record();
    return p;
}

packet packet::sized(int n) {
    if (n > max_buffer)
        assertion_failed("packet(length>BUFMAN_MAX)");
    packet p = empty_packet();
    if (n > 0) {
        p.record_->append(std::make_unique<buffer>(n));
        p.record_->length = n;
    }
    return p;
}

packet::packet(const packet& other) {
    packet* into = this;
    for (const record* from = other.record_; from; from = from->next.record_) {
        record& r = into->ensure_record();
        r.share_buffers(*from);
        r.sort_key = from->sort_key;
        r.tag_text = from->tag_text;
        r.tag_value = from->tag_value;
        r.held = from->held.clone();
        into = &r.next;
    }
}

packet& packet::operator=(packet other) noexcept {
    std::swap(record_, other.record_);
    return *this;
}

packet::~packet() {
    while (record* old = record_) { // a loop: recursion along a long chain would exhaust the stack
        record_ = std::exchange(old->next.record_, nullptr);
        delete old;
    }
}

packet packet::bytes_only() const {
    packet p = empty_packet();
    if (record_)
        p.record_->share_buffers(*record_);
    return p;
}

packet::record& packet::ensure_record() {
    if (!record_)
        record_ = new record;
    return *record_;
}

int packet::length() const {
    return record_ ? record_->length : 0;
}

bool packet::equal(const packet& other) const {
    if (length() != other.length())
        return false;
    packet_cursor a, b;
    std::string_view mine, theirs;
    for (int left = length(); left > 0;) {
        if (mine.empty())
            mine = next_buffer(a);
        if (theirs.empty())
            theirs = other.next_buffer(b);
        const size_t n = std::min(mine.size(), theirs.size());
        if (mine.substr(0, n) != theirs.substr(0, n))
            return false;
        mine.remove_prefix(n);
        theirs.remove_prefix(n);
        left -= static_cast<int>(n);
    }
    return true;
}

// ---- Adding

void packet::put_tail(const void* bytes, int n) {
    record& r = ensure_record();
    const auto* from = static_cast<const uint8_t*>(bytes);
    if (n <= 0)
        return;
    r.length += n;
    if (r.last && r.last->exclusive()) {
        const int fits = std::min(n, r.last->tail_room);
        memcpy(r.last->data + r.last->length, from, fits);
        r.last->cut_tail(-fits);
        from += fits;
        n -= fits;
    }
    while (n > 0) {
        const int size = std::min(n, piece);
        memcpy(r.append(std::make_unique<buffer>(size)).data, from, size);
        from += size;
        n -= size;
    }
}

void packet::put_tail(byte_view bytes) {
    put_tail(bytes.data(), static_cast<int>(bytes.size()));
}

void packet::put_head(const void* bytes, int n) {
    record& r = ensure_record();
    const auto* from = static_cast<const uint8_t*>(bytes);
    if (n <= 0)
        return;
    r.length += n;
    if (r.first && r.first->exclusive()) {
        const int fits = std::min(n, r.first->head_room());
        r.first->cut_head(-fits);
        n -= fits;
        memcpy(r.first->data, from + n, fits);
    }
    while (n > 0) {
        const int size = std::min(n, piece);
        n -= size;
        const bool more_may_come = r.first != nullptr;
        buffer& b = r.prepend(std::make_unique<buffer>(size));
        if (more_may_come) // put the bytes at the block's end, to leave room before them
            b.data += std::exchange(b.tail_room, 0);
        memcpy(b.data, from + n, size);
    }
}

void packet::put_head(byte_view bytes) {
    put_head(bytes.data(), static_cast<int>(bytes.size()));
}

void packet::join(packet other) {
    if (!other.record_)
        return;
    constexpr int largest_crumb = 64; // a separate buffer would take more memory than so few bytes
    record& r = ensure_record();
    record& o = *other.record_;
    if (r.last && o.length <= largest_crumb)
        return put_tail(other.str());
    r.length += std::exchange(o.length, 0);
    if (!o.first)
        return;
    buffer* last = std::exchange(o.last, nullptr);
    r.append(std::move(o.first));
    r.last = last;
}

// ---- Taking

int packet::get_head(void* bytes, int n) {
    auto* to = static_cast<uint8_t*>(bytes);
    int done = 0;
    while (done < n && record_ && record_->first) {
        buffer& b = *record_->first;
        const int size = std::min(n - done, b.length);
        if (to)
            memcpy(to + done, b.data, size);
        done += size;
        b.cut_head(size);
        if (!b.length)
            record_->take_first();
    }
    if (record_)
        record_->length -= done;
    return done;
}

int packet::get_tail(void* bytes, int n) {
    auto* to = static_cast<uint8_t*>(bytes);
    int left = std::max(n, 0);
    while (left && record_ && record_->last) {
        buffer& b = *record_->last;
        const int size = std::min(left, b.length);
        left -= size;
        b.cut_tail(size);
        if (to)
            memcpy(to + left, b.data + b.length, size);
        if (!b.length)
            record_->drop_last();
    }
    const int done = std::max(n, 0) - left;
    if (record_)
        record_->length -= done;
    return done;
}

packet packet::take_head(int n) {
    packet taken = empty_packet();
    record& to = *taken.record_;
    while (record_ && record_->first && record_->first->length <= n - to.length) {
        const buffer& moved = to.append(record_->take_first());
        to.length += moved.length;
        record_->length -= moved.length;
    }
    // A part of the buffer, which both packets then share.
    if (const int rest = n - to.length; rest > 0) {
        taken.join(copy_head(rest));
        drop_head(rest);
    }
    return taken;
}

void packet::drop_head(int n) {
    get_head(nullptr, n);
}

void packet::drop_tail(int n) {
    get_tail(nullptr, n);
}

// ---- Looking and walking

int packet::look_head(void* bytes, int n) const {
    packet_cursor at;
    return read(at, bytes, n);
}

int packet::look_tail(void* bytes, int n) const {
    n = std::max(n, 0);
    const int there = std::min(n, length());
    packet_cursor at;
    read(at, nullptr, length() - there);
    return read(at, static_cast<uint8_t*>(bytes) + (n - there), there);
}

packet packet::copy_head(int n) const {
    packet_cursor at;
    return copy_part(at, n);
}

std::string packet::str() const {
    std::string all(length(), 0);
    look_head(all.data(), length());
    return all;
}

// Calls visit(buffer, offset, size) for each contiguous piece of the next n bytes, and moves the
// cursor past them.
template <class Visit>
int packet::walk(packet_cursor& at, int n, Visit visit) const {
    if (!at.started) {
        at.buffer = record_ ? record_->first.get() : nullptr;
        at.started = true;
    }
    int done = 0;
    while (done < n && at.buffer) {
        const auto* b = static_cast<const buffer*>(at.buffer);
        const int size = std::min(n - done, b->length - at.offset);
        if (size > 0)
            visit(*b, at.offset, size);
        done += std::max(size, 0);
        at.offset += size;
        if (at.offset >= b->length) {
            if (!b->next)
                break; // stay after the last byte: more may be appended
            at.buffer = b->next.get();
            at.offset = 0;
        }
    }
    return done;
}

int packet::read(packet_cursor& at, void* bytes, int n) const {
    auto* to = static_cast<uint8_t*>(bytes);
    return walk(at, n, [&](const buffer& b, int offset, int size) {
        if (to)
            to = std::copy_n(b.data + offset, size, to);
    });
}

int packet::write(packet_cursor& at, const void* bytes, int n) {
    const auto* from = static_cast<const uint8_t*>(bytes);
    return walk(at, n, [&](const buffer& b, int offset, int size) {
        if (!from)
            return;
        memcpy(b.data + offset, from, size);
        from += size;
    });
}

packet packet::copy_part(packet_cursor& at, int n) const {
    packet part = empty_packet();
    part.record_->length = walk(at, n, [&](const buffer& b, int offset, int size) {
        buffer& copy = part.record_->append(std::make_unique<buffer>(b));
        copy.cut_head(offset);
        copy.cut_tail(copy.length - size);
    });
    return part;
}

std::string_view packet::next_buffer(packet_cursor& at) const {
    std::string_view found;
    walk(at, 1, [&](const buffer& b, int offset, int) {
        found = {reinterpret_cast<const char*>(b.data) + offset,
                 static_cast<size_t>(b.length - offset)};
    });
    if (found.size() > 1)
        walk(at, static_cast<int>(found.size()) - 1, [](const buffer&, int, int) {});
    return found;
}

packet_cursor packet::end() const {
    packet_cursor at;
    if (record_ && record_->last) {
        at.buffer = record_->last;
        at.offset = record_->last->length;
        at.started = true;
    }
    return at;
}

// ---- Lines

bool packet::find_eol(int& line, int& end) const {
    packet_cursor at;
    int before = 0;
    char last = 0;
    for (std::string_view b = next_buffer(at); !b.empty(); b = next_buffer(at)) {
        const size_t found = b.find('\n');
        if (found != b.npos) {
            if (found)
                last = b[found - 1];
            end = last == '\r' ? 2 : 1;
            line = before + static_cast<int>(found) + 1 - end;
            return true;
        }
        before += static_cast<int>(b.size());
        last = b.back();
    }
    line = end = length();
    return false;
}

int packet::get_line(char* buffer, int size) {
    int line, end;
    find_eol(line, end);
    if (line > 0) {
        const bool fits = line < size;
        get_head(fits ? buffer : nullptr, line);
        if (fits)
            buffer[line] = 0;
    }
    drop_head(end);
    return line;
}

bool packet::find_empty_line(int& start, int& length) const {
    packet_cursor at;
    int position = 0;
    int candidate = -1; // where the line end before the empty line starts
    char last = 0;
    for (std::string_view b = next_buffer(at); !b.empty(); b = next_buffer(at)) {
        for (size_t i = 0; i < b.size(); ++i) {
            if (candidate < 0) { // skip to the next line feed, where a candidate may start
                const size_t skipped = std::min(b.find('\n', i), b.size() - 1) - i;
                i += skipped;
                position += static_cast<int>(skipped);
                last = skipped ? b[i - 1] : last;
            }
            const char c = b[i];
            if (c == '\n' && candidate >= 0) {
                start = candidate;
                length = position + 1 - candidate;
                return true;
            }
            if (c == '\n')
                candidate = position - (last == '\r');
            else if (c != '\r')
                candidate = -1;
            last = c;
            ++position;
        }
    }
    return false;
}

packet packet_get_line_packet(packet& from) {
    packet line;
    int length, end;
    const bool terminated = from.find_eol(length, end);
    packet taken = from.copy_head(terminated ? length + end : length);
    from.drop_head(taken.length());
    packet_cursor at;
    for (std::string_view b = taken.next_buffer(at); !b.empty(); b = taken.next_buffer(at))
        while (!b.empty()) {
            const size_t kept = std::min(b.find_first_of("\r\n"), b.size());
            if (kept)
                line.put_tail(b.substr(0, kept));
            b.remove_prefix(std::min(kept + 1, b.size()));
        }
    if (from.empty())
        from = {};
    return line;
}

// ---- Owner's values

int32_t packet::sort_key() const {
    return record_ ? record_->sort_key : 0;
}

void packet::set_sort_key(int32_t key) {
    ensure_record().sort_key = key;
}

context_t packet::user() const {
    return record_ ? record_->user : 0;
}

void packet::set_user(context_t user) {
    ensure_record().user = user;
}

void packet::set_tag(const char* text, uint32_t value) {
    ensure_record().tag_text = text;
    record_->tag_value = value;
}

event* packet::held_event() const {
    return record_ && record_->held ? &record_->held : nullptr;
}

packet& packet::chain_append(packet other) {
    packet* last = this;
    while (last->record_)
        last = &last->record_->next;
    *last = std::move(other);
    return *last;
}

packet* packet::next() const {
    return record_ && record_->next ? &record_->next : nullptr;
}

packet packet::take_next() {
    return record_ ? std::move(record_->next) : packet();
}

void packet::dump(packet& into, bool with_hex) const {
    if (!record_)
        return;
    into.put_tail(record_->title());
    packet_cursor at;
    uint8_t line[16];
    while (int n = with_hex ? read(at, line, sizeof line) : 0)
        into.put_tail(lib_string("\r\n    %.*#H", n, line));
}

// ---- Lists

packet_list::packet_list() = default;
packet_list::packet_list(std::vector<packet> packets) : packets_(std::move(packets)) {}
packet_list::packet_list(const packet_list&) = default;
packet_list::packet_list(packet_list&&) noexcept = default;
packet_list::~packet_list() = default;

packet_list& packet_list::operator=(packet_list other) noexcept {
    packets_.swap(other.packets_);
    return *this;
}

void packet_list::add(packet p) {
    packets_.push_back(std::move(p));
}

// ---- Queues

void queue::put_tail(packet p) {
    while (p) {
        packet rest = p.take_next();
        packets_.push_back(std::move(p));
        p = std::move(rest);
    }
}

void queue::put_head(packet p) {
    packets_.push_front(std::move(p));
}

void queue::put_sorted(packet p) { // most arrive nearly in order, so the place is near the tail
    iterator before = end();
    while (before != begin() && std::prev(before)->sort_key() > p.sort_key())
        --before;
    packets_.insert(before, std::move(p));
}

packet queue::remove(iterator at) {
    packet taken = std::move(*at);
    packets_.erase(at);
    return taken;
}

packet queue::get() {
    return empty() ? packet() : remove(begin());
}

packet queue::get_tail() {
    return empty() ? packet() : remove(std::prev(end()));
}

packet queue::get_all() {
    packet chain;
    packet* last = &chain;
    for (packet& p : packets_)
        last = &last->chain_append(std::move(p));
    packets_.clear();
    return chain;
}

packet* queue::find(context_t user) {
    const auto found = std::ranges::find(packets_, user, &packet::user);
    return found == end() ? nullptr : &*found;
}

packet* queue::find_key(int32_t key) {
    const auto found = std::ranges::find(packets_, key, &packet::sort_key);
    return found == end() ? nullptr : &*found;
}

} // namespace tarv_os
