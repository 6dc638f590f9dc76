// Trees that find objects by a key. Objects are linked through a base class. A tree doesn't own
// them and allocates no memory.
//
//     struct arp_entry : btree_node {
//         ip_addr address;
//     };
//     btree<arp_entry, &arp_entry::address> by_address;
//
// An object in several trees has one base class for each:
//
//     struct endpoint_by_ipei : btree_node {};
//     struct endpoint_by_cki : btree_node {};
//     struct endpoint : endpoint_by_ipei, endpoint_by_cki { ... };
//     btree<endpoint, &endpoint::cki, endpoint_by_cki> by_cki;
//
// An object that is destroyed leaves its trees automatically.
#pragma once

#include "common/lib/link_iterator.h"

#include <compare>
#include <cstdint>
#include <functional>
#include <string_view>
#include <type_traits>

namespace tarv_os {

// Base class of objects that can be in a tree.
class btree_node {
public:
    btree_node() = default;
    btree_node(const btree_node&) = delete;
    btree_node& operator=(const btree_node&) = delete;

    bool in_tree() const { return parent_; }

protected:
    ~btree_node();

private:
    friend class btree_base;

    btree_node* parent_ = nullptr; // the root's parent is the head; null if the node is in no tree
    btree_node* child_[2] = {};    // left, which sorts before this node, and right
    uint32_t count_ = 1;           // number of nodes in this subtree; 0 marks the head
};

// Common base of all trees. A tree stays balanced by weight, in whatever order nodes are added and
// removed: of two sibling subtrees, the heavier weighs at most three times the lighter. The weight
// is the number of nodes plus one.
class btree_base {
public:
    btree_base(const btree_base&) = delete;
    btree_base& operator=(const btree_base&) = delete;

    size_t count() const { return count_of(root()); }
    bool empty() const { return !root(); }
    void clear();

protected:
    enum side : bool { left, right };

    btree_base() { head_.count_ = 0; }
    ~btree_base() { clear(); }

    btree_node* root() const { return head_.child_[left]; }
    static btree_node* child(const btree_node& node, bool at) { return node.child_[at]; }
    static uint32_t count_of(const btree_node* node) { return node ? node->count_ : 0; }

    [[noreturn]] static void duplicate_key();
    // Attaches a node to a parent that has no child on that side. With a null parent, the node
    // becomes the root of an empty tree.
    void put(btree_node& node, btree_node* parent, bool at);
    void get(btree_node& node);
    btree_node* outermost(side at) const;
    static btree_node* neighbour(const btree_node& node, side at);

private:
    friend class btree_node;
    static uint32_t weight(const btree_node* node) { return count_of(node) + 1; }
    static void hang(btree_node& parent, bool at, btree_node* child);
    static btree_node* rotate(btree_node& node, bool heavy);
    static btree_node* balance(btree_node& node);
    static btree_node* join(btree_node* before, btree_node& middle, btree_node* after);
    static btree_node* merge(btree_node* before, btree_node* after);
    static void rebalance_from(btree_node* from);
    static void detach(btree_node& node);
    static void forget(btree_node* subtree);

    btree_node head_; // first child of the head is the tree's root
};

// Compares keys: strings of any type byte by byte, all others by value.
struct key_order {
    template <class A, class B>
    auto operator()(const A& key, const B& other) const {
        if constexpr (std::is_convertible_v<const B&, std::string_view>)
            return std::string_view(key) <=> std::string_view(other);
        else
            return std::compare_three_way()(static_cast<const B&>(key), other);
    }
};

// A tree of objects with a key, which must not change while they are in the tree. Key is anything
// that std::invoke can apply to an object: a member, or a function where T is still incomplete.
// Order compares two keys and returns a result like that of <=> or an int.
template <class T, auto Key, class Node = btree_node, class Order = key_order>
class btree : public btree_base {
public:
    using iterator = link_iterator<btree, T>;

    // Adds an object. A duplicate key, or an object that is already in a tree, is a fatal error.
    void put(T& object) {
        bool precedes;
        put_parent(object, precedes);
    }

    // Adds an object like put(), and returns the neighbour that the new object directly precedes or
    // follows, or null if the tree was empty.
    T* put_parent(T& object, bool& precedes) {
        btree_node* parent = nullptr;
        precedes = false;
        for (btree_node* at = root(); at; at = child(*at, !precedes)) {
            const auto order = Order()(key_of(object), key_of(*as_object(at)));
            if (order == 0)
                duplicate_key();
            parent = at;
            precedes = order < 0;
        }
        btree_base::put(static_cast<Node&>(object), parent, !precedes);
        return as_object(parent);
    }

    // Removes the object from the tree.
    void get(T& object) { btree_base::get(static_cast<Node&>(object)); }

    // The find functions return null if no object fits. With a null pointer as the key, find_ge()
    // and find_next() return the first object, find_le() and find_prev() the last one.
    template <class K>
    T* find(const K& key) const {
        T* found = find_ge(key);
        return found && !is_null(key) && Order()(key, key_of(*found)) == 0 ? found : nullptr;
    }
    template <class K>
    T* find_ge(const K& key) const { // the first object with a key >= `key`
        return is_null(key) ? first()
                            : search(
                                  true, [&](auto order) { return order <= 0; }, key);
    }
    template <class K>
    T* find_next(const K& key) const { // the first object with a key > `key`
        return is_null(key) ? first()
                            : search(
                                  true, [&](auto order) { return order < 0; }, key);
    }
    template <class K>
    T* find_le(const K& key) const { // the last object with a key <= `key`
        return is_null(key) ? last()
                            : search(
                                  false, [&](auto order) { return order >= 0; }, key);
    }
    template <class K>
    T* find_prev(const K& key) const { // the last object with a key < `key`
        return is_null(key) ? last()
                            : search(
                                  false, [&](auto order) { return order > 0; }, key);
    }

    T* first() const { return as_object(outermost(left)); }
    T* last() const { return as_object(outermost(right)); }
    static T* next(const T& object) { return as_object(neighbour(node_of(object), right)); }
    static T* previous(const T& object) { return as_object(neighbour(node_of(object), left)); }

    iterator begin() const { return iterator(first()); }
    iterator end() const { return {}; }

private:
    static const Node& node_of(const T& object) { return object; }
    static T* as_object(btree_node* node) { return static_cast<T*>(static_cast<Node*>(node)); }
    static decltype(auto) key_of(const T& object) { return std::invoke(Key, object); }

    template <class K>
    static bool is_null(const K& key) {
        if constexpr (std::is_pointer_v<K>)
            return !key;
        else
            return false;
    }

    // Returns the smallest or greatest object for which fits(comparison of the keys) is true.
    template <class Fits, class K>
    T* search(bool smallest, Fits fits, const K& key) const {
        T* best = nullptr;
        for (btree_node* at = root(); at;) {
            const bool found = fits(Order()(key, key_of(*as_object(at))));
            if (found)
                best = as_object(at);
            at = child(*at, found != smallest);
        }
        return best;
    }
};

} // namespace tarv_os
