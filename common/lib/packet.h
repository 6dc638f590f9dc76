// Packets hold all kinds of bytes: protocol messages, event payloads, files, texts being built.
#pragma once

#include "common/lib/bytes.h"
#include "common/os/event.h"

#include <list>
#include <string>
#include <string_view>
#include <vector>

namespace tarv_os {

// A position for reading a packet without consuming it. It stays valid when bytes are appended, but
// not when bytes are taken.
class packet_cursor {
    friend class packet;
    const void* buffer = nullptr; // null before the first read, and in an empty packet
    int offset = 0;
    bool started = false;
};

// A chain of buffers over shared data blocks. Copying, cutting and joining move no bytes. Bytes are
// added in place only if no other packet shares the block.
//
// A packet is a value and may be none, which differs from an empty packet. None behaves like an
// empty packet, and becomes a real one when data is added. A packet can hold an event and a chain
// of further packets, which are copied and destroyed with it.
class packet {
public:
    packet() = default; // none
    // Null `bytes`: n bytes to be filled in later.
    packet(const void* bytes, int n, context_t user = 0);
    explicit packet(byte_view bytes);
    explicit packet(event held);
    static packet empty_packet();
    static packet sized(int n); // one buffer of n bytes, at most max_buffer

    packet(const packet& other); // copies everything except the user value
    packet(packet&& other) noexcept : record_(other.record_) { other.record_ = nullptr; }
    packet& operator=(packet other) noexcept;
    ~packet();

    // A packet of the same bytes without event, sort key, tags and chain.
    packet bytes_only() const;

    explicit operator bool() const { return record_ != nullptr; } // false if the packet is none
    int length() const;
    bool empty() const { return length() == 0; }
    bool equal(const packet& other) const; // true for the same bytes, however they are buffered

    // Functions that add bytes.
    void put_tail(const void* bytes, int n);
    void put_tail(byte_view bytes);
    void put_head(const void* bytes, int n);
    void put_head(byte_view bytes);
    void join(packet other); // appends its bytes; drops its chain

    // Functions that take bytes. If the destination is null, the bytes are discarded. If the packet
    // is shorter than n, all of it is taken. Returns the number of bytes.
    int get_head(void* bytes, int n);
    // If there are fewer than n bytes, the start of `bytes` stays unchanged.
    int get_tail(void* bytes, int n);
    packet take_head(int n); // returns the first n bytes without copying them
    void drop_head(int n);
    void drop_tail(int n);

    // Functions that copy bytes and leave the packet unchanged.
    int look_head(void* bytes, int n) const;
    // Copies the last n bytes. If there are fewer, the start of `bytes` stays unchanged.
    int look_tail(void* bytes, int n) const;
    packet copy_head(int n) const; // a packet that shares the first n bytes
    std::string str() const;       // copies all bytes to a text

    // Walking. To start at an offset, first read over the bytes before it.
    // If `bytes` is null, only moves the cursor.
    int read(packet_cursor& at, void* bytes, int n) const;
    // Overwrites bytes, also in packets that share them.
    int write(packet_cursor& at, const void* bytes, int n);
    packet copy_part(packet_cursor& at, int n) const;
    std::string_view next_buffer(packet_cursor& at) const; // a view with null data at the end
    packet_cursor end() const; // position of the next byte to be appended

    // Finds the first line: `line` is its length without the line end, `end` the length of its CR
    // LF or LF. Without a line feed both are the packet's length.
    bool find_eol(int& line, int& end) const;
    // Takes one line and returns its length. Drops a line of `size` bytes or more. An empty line
    // leaves the buffer unchanged.
    int get_line(char* buffer, int size);
    // Finds the first empty line: `start` is where the line end before it starts, `length` the
    // number of bytes from there to the end of the empty line.
    bool find_empty_line(int& start, int& length) const;

    // Values that the packet's owner has stored in it; 0 if the packet is none.
    int32_t sort_key() const;
    void set_sort_key(int32_t key);
    context_t user() const;
    void set_user(context_t user);
    // Names the packet in dumps; the text must be constant.
    void set_tag(const char* text, uint32_t value);

    event* held_event() const; // null if the packet holds no event

    // The chain: further packets attached to this packet.
    packet& chain_append(packet other); // appends it and returns it in its new place
    packet* next() const;
    packet take_next(); // detaches and returns the rest of the chain

    // Writes "TEXT,value len=n" and, if wanted, the bytes in lines of 16.
    void dump(packet& into, bool with_hex) const;

    static constexpr int max_buffer = 8192;
    static constexpr int piece = 512; // buffer size into which longer data is split

private:
    struct buffer;
    struct record;
    record& ensure_record();
    template <class Visit>
    int walk(packet_cursor& at, int n, Visit visit) const;

    record* record_ = nullptr;
};

// Takes the bytes up to the next line feed and returns them without CR and LF; none for an empty
// line. When no bytes are left, `from` becomes none.
packet packet_get_line_packet(packet& from);

// A sequence of packets, with value semantics.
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

// A FIFO queue. The packets of a chain are queued individually.
class queue {
public:
    using iterator = std::list<packet>::iterator;

    void put_tail(packet p);
    void put_head(packet p);   // `p` must be a single packet, not a chain
    void put_sorted(packet p); // inserts by sort key, after equal keys; the queue must be sorted
    iterator insert(iterator before, packet p) { return packets_.insert(before, std::move(p)); }

    packet get();      // first packet; none if there is none
    packet get_tail(); // removes and returns the last packet
    packet get_all();  // removes all packets, and returns them as one chain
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
