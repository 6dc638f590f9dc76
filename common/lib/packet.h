// Packets, the carriers of all bytes: protocol messages, event payloads, files, texts being built.
#pragma once

#include "common/lib/bytes.h"
#include "common/os/event.h"

#include <list>
#include <string>
#include <string_view>
#include <vector>

namespace tarv_os {

// A position for walking a packet without consuming it. Valid until bytes are taken from the
// packet; more may be appended.
class packet_cursor {
    friend class packet;
    const void* buffer = nullptr; // null with `started` set: at the end
    int offset = 0;
    bool started = false;
};

// A chain of buffers over shared data blocks: copies, cuts and joins move no bytes, and bytes are
// written in place only where nobody else sees them.
//
// A packet is a value and may be none, which differs from an empty one; none behaves as empty in
// every operation and comes into being when something is put into it. It can hold an event and
// further packets chained to it, which are copied and destroyed with it.
class packet {
public:
    packet() = default;                                   // none
    packet(const void* bytes, int n, context_t user = 0); // null: n bytes that are not set yet
    explicit packet(byte_view bytes);
    explicit packet(event held);
    static packet empty_packet();
    static packet sized(int n); // one buffer of n bytes, at most max_buffer

    packet(const packet& other); // all but the user value
    packet(packet&& other) noexcept : record_(other.record_) { other.record_ = nullptr; }
    packet& operator=(packet other) noexcept;
    ~packet();

    // A packet of the same bytes without event, sort key, tags and chain.
    packet bytes_only() const;

    explicit operator bool() const { return record_ != nullptr; } // not none
    int length() const;
    bool empty() const { return length() == 0; }
    bool equal(const packet& other) const; // the same bytes, however they are cut

    // Adding
    void put_tail(const void* bytes, int n);
    void put_tail(byte_view bytes);
    void put_head(const void* bytes, int n);
    void put_head(byte_view bytes);
    void join(packet other); // its bytes behind these; its chain is dropped

    // Taking; a null destination discards. A packet shorter than asked gives what it has; the
    // results count the bytes.
    int get_head(void* bytes, int n);
    int get_tail(void* bytes, int n); // they end at bytes + n
    packet take_head(int n);          // as a packet that shares them
    void drop_head(int n);
    void drop_tail(int n);

    // Looking
    int look_head(void* bytes, int n) const;
    int look_tail(void* bytes, int n) const; // they end at bytes + n
    packet copy_head(int n) const;           // shares the first n bytes
    std::string str() const;                 // all bytes

    // Walking; cursors start anywhere by reading over what comes before.
    int read(packet_cursor& at, void* bytes, int n) const;  // null: only advances
    int write(packet_cursor& at, const void* bytes, int n); // in place, seen by all sharers
    packet copy_part(packet_cursor& at, int n) const;
    std::string_view next_buffer(packet_cursor& at) const; // null data at the end
    packet_cursor end() const; // where the next byte that is appended will lie

    // The first line: its length without CR LF or LF, and that of its end. Without a line feed both
    // are the packet's length.
    bool find_eol(int& line, int& end) const;
    // Takes a line. One of `size` bytes or more is dropped and an empty one leaves the buffer as it
    // was; the length comes back in any case.
    int get_line(char* buffer, int size);
    // The first empty line: where the line end before it starts, and the length through its own.
    bool find_empty_line(int& start, int& length) const;

    // What the owner notes on the packet; a none packet has zeros.
    int32_t sort_key() const;
    void set_sort_key(int32_t key);
    context_t user() const;
    void set_user(context_t user);
    void set_tag(const char* text, uint32_t value); // for dumps; the text must be constant

    event* held_event() const; // null without one

    // Further packets that belong to this one.
    packet& chain_append(packet other); // at the end; returns it there
    packet* next() const;
    packet take_next(); // the rest of the chain, which leaves this packet

    // "TEXT,value len=n" and, on demand, the bytes in lines of 16.
    void dump(packet& into, bool with_hex) const;

    static constexpr int max_buffer = 8192;
    static constexpr int piece = 512; // into which longer data is cut

private:
    struct buffer;
    struct record;
    record& made();
    template <class Visit>
    int walk(packet_cursor& at, int n, Visit visit) const;

    record* record_ = nullptr;
};

// Bytes without CR and LF up to the next line feed, taken from the packet, which becomes none when
// it is used up; none for an empty line.
packet packet_get_line_packet(packet& from);

// Packets in a row, as a value.
class packet_list {
public:
    packet_list();
    packet_list(std::vector<packet> packets);
    packet_list(const packet_list&);
    packet_list(packet_list&&) noexcept;
    packet_list& operator=(packet_list) noexcept;
    ~packet_list();

    void add(packet p);
    bool empty() const { return packets_.empty(); }
    size_t size() const { return packets_.size(); }
    packet& operator[](size_t i) { return packets_[i]; }
    const packet& operator[](size_t i) const { return packets_[i]; }
    auto begin() { return packets_.begin(); }
    auto end() { return packets_.end(); }
    auto begin() const { return packets_.begin(); }
    auto end() const { return packets_.end(); }

private:
    std::vector<packet> packets_;
};

// First in, first out. A packet's chain is queued as packets of their own.
class queue {
public:
    using iterator = std::list<packet>::iterator;

    void put_tail(packet p);
    void put_head(packet p);   // a single packet
    void put_sorted(packet p); // by sort key, behind equal ones; the others are sorted too
    iterator insert(iterator before, packet p) { return packets_.insert(before, std::move(p)); }

    packet get();      // the first; none when empty
    packet get_tail(); // the last
    packet get_all();  // as one chain
    packet remove(iterator at);
    void clear() { packets_.clear(); }

    packet* find(context_t user);
    packet* find_key(int32_t key);

    iterator begin() { return packets_.begin(); }
    iterator end() { return packets_.end(); }
    bool empty() const { return packets_.empty(); }
    int count() const { return static_cast<int>(packets_.size()); }

private:
    std::list<packet> packets_;
};

} // namespace tarv_os
