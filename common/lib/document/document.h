// Building blocks of XML and JSON documents: a table of nodes in document order, texts that live as
// long as the document, and a writer for many small pieces.
#pragma once

#include "common/lib/packet.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tarv_os {

// A document as a table of nodes. Each node is directly followed by its subtree. Nodes are
// identified by their index. They have a member `type`, and the members `parent` and `end`, which
// the tree sets. Small documents need no storage outside this object.
template <class Node>
class document_tree {
public:
    using index = int32_t;
    static constexpr index none = 0x7fffffff; // no node; as a parent, the top level

    explicit document_tree(index limit = none) : limit_(limit) {}
    document_tree(const document_tree&) = delete;

    index size() const { return size_; }
    Node& operator[](index i) { return nodes_[i]; }
    const Node& operator[](index i) const { // returns an empty node if `i` is none
        static constexpr Node nothing{.parent = none};
        return i < size_ ? nodes_[i] : nothing;
    }
    void clear() { size_ = 0; }
    bool has_room(index n) const { return n <= limit_ - size_; }

    // Adds a node. Returns none if the parent's subtree has already ended, or if the table is full.
    index add(index parent, Node node) {
        const bool fits = parent < size_ ? !nodes_[parent].end : !size_;
        if (!fits || !has_room(1))
            return none;
        if (size_ == room_)
            grow();
        // The new node ends all subtrees that don't contain it.
        for (index i = size_ - 1; size_ && i != parent; i = nodes_[i].parent)
            nodes_[i].end = size_;
        node.parent = size_ ? parent : none;
        node.end = 0;
        nodes_[size_] = node;
        return size_++;
    }

    index end(index i) const { // index after the last node of the subtree
        return i < size_ && nodes_[i].end ? nodes_[i].end : size_;
    }
    index first_child(index parent) const {
        const index first = parent == none ? 0 : parent + 1;
        return first < end(parent) ? first : none;
    }
    index next_child(index parent, index after) const {
        const index next = end(after);
        return after != none && next < end(parent) ? next : none;
    }
    template <class Type>
    index first_child(index parent, Type type) const {
        return find(type, first_child(parent), parent);
    }
    template <class Type>
    index next_child(index parent, index after, Type type) const {
        return find(type, next_child(parent, after), parent);
    }

private:
    template <class Type>
    index find(Type type, index from, index parent) const {
        while (from != none && nodes_[from].type != type)
            from = next_child(parent, from);
        return from;
    }
    void grow() {
        room_ = many_ ? 2 * room_ : 3072;
        auto more = std::make_unique_for_overwrite<Node[]>(room_);
        std::copy_n(nodes_, size_, more.get());
        many_ = std::move(more);
        nodes_ = many_.get();
    }

    const index limit_;
    index size_ = 0;
    std::array<Node, 64> few_; // not initialised: each node is set when it is added
    index room_ = few_.size();
    Node* nodes_ = few_.data();
    std::unique_ptr<Node[]> many_;
};

// A function argument: a text that the document copies, or none.
class document_text {
public:
    document_text(const char* text) : none_(!text), text_(text ? text : "") {}
    document_text(std::string_view text) : text_(text) {}
    document_text(const std::string& text) : text_(text) {}
    document_text(const text& text) : none_(!text), text_(text) {}

    bool is_none() const { return none_; }
    std::string_view view() const { return text_; }

private:
    bool none_ = false;
    std::string_view text_;
};

// Many small texts that share their storage.
class text_arena {
public:
    text_arena() = default;
    text_arena(const text_arena&) = delete;

    char* allocate(size_t n) {
        if (n > left_)
            grow(n);
        left_ -= n;
        return std::exchange(free_, free_ + n);
    }
    const char* keep(std::string_view text) {
        char* copy = allocate(text.size() + 1);
        *std::copy(text.begin(), text.end(), copy) = 0;
        return copy;
    }
    void clear();

private:
    void grow(size_t n);

    std::vector<std::unique_ptr<char[]>> blocks_;
    std::array<char, 256> few_{};
    char* free_ = few_.data();
    size_t left_ = few_.size();
};

// Returns the value, and sets `present` if it isn't null.
inline const char* found(const char* value, bool* present) {
    if (present)
        *present = value;
    return value;
}

// White space between the tokens of a document.
constexpr bool is_document_blank(char c) {
    return c == ' ' || c == '\t' || c == '\r' || c == '\n';
}
inline char* skip_document_blanks(char* at) {
    while (is_document_blank(*at))
        ++at;
    return at;
}

// For each character a bit mask of the parts that may contain it. Reading looks at each character
// once.
using document_parts = std::array<uint8_t, 256>;
inline char* skip_document_part(char* at, const document_parts& parts, uint8_t part) {
    while (parts[static_cast<uint8_t>(*at)] & part)
        ++at;
    return at;
}

// Appends pieces to a packet through a buffer. The packet is complete once the writer is destroyed.
class packet_writer {
public:
    explicit packet_writer(packet& to) : to_(to) {}
    packet_writer(const packet_writer&) = delete;
    ~packet_writer() { flush(); }

    void put(std::string_view piece) {
        if (piece.size() > area_.size() - used_)
            return put_long(piece);
        piece.copy(area_.data() + used_, piece.size());
        used_ += piece.size();
    }
    void join(packet content);

private:
    void put_long(std::string_view piece);
    void flush();

    packet& to_;
    size_t used_ = 0;
    std::array<char, packet::piece> area_;
};

} // namespace tarv_os
