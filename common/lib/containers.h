// Containers that link objects through a base class of theirs and allocate nothing: trees that find
// them by a key, and lists. They don't own their objects, except owning_list.
//
//     struct arp_entry : btree_node, list_element {
//         ip_addr address;
//     };
//     btree<arp_entry, &arp_entry::address> by_address;
//     list<arp_entry> by_age;
//
// An object of several trees or lists has a base class of its own for each:
//
//     struct endpoint_by_ipei : btree_node {};
//     struct endpoint_by_cki : btree_node {};
//     struct endpoint : endpoint_by_ipei, endpoint_by_cki { ... };
//     btree<endpoint, &endpoint::cki, endpoint_by_cki> by_cki;
//
// An object that is destroyed leaves its trees and lists by itself. A loop may take the object at
// which it stands out of the container or destroy it, but not the next one.
#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <iterator>
#include <memory>
#include <string_view>
#include <type_traits>
#include <vector>

namespace tarv_os {

namespace detail {

template <class Container, class T>
class link_iterator {
public:
    using value_type = T;
    using difference_type = ptrdiff_t;

    link_iterator() = default;
    explicit link_iterator(T* at) : at_(at), next_(at ? Container::next(*at) : nullptr) {}

    T& operator*() const { return *at_; }
    T* operator->() const { return at_; }
    link_iterator& operator++() { return *this = link_iterator(next_); }
    link_iterator operator++(int) {
        link_iterator before = *this;
        ++*this;
        return before;
    }
    bool operator==(const link_iterator& other) const { return at_ == other.at_; }

private:
    T* at_ = nullptr;
    T* next_ = nullptr;
};

} // namespace detail

// ---- Trees

// Base of an object that can stand in a tree.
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

    btree_node* parent_ = nullptr; // of the root: the head; null in no tree
    btree_node* child_[2] = {};    // [0] sorts before this node, [1] behind it
    uint32_t count_ = 1;           // of the nodes in this subtree; 0 marks the head
};

// What all trees have in common. The tree stays balanced by weight, whatever the order in which
// nodes come and go: of two subtrees the heavier one weighs at most three times the other, where
// the weight is the number of nodes and one.
class btree_base {
public:
    btree_base(const btree_base&) = delete;
    btree_base& operator=(const btree_base&) = delete;

    size_t count() const { return count_of(root()); }
    bool empty() const { return !root(); }
    void clear(); // takes all nodes out

protected:
    btree_base() { head_.count_ = 0; }
    ~btree_base() { clear(); }

    btree_node* root() const { return head_.child_[0]; }
    static btree_node* child(const btree_node& node, bool behind) { return node.child_[behind]; }
    static uint32_t count_of(const btree_node* node) { return node ? node->count_ : 0; }

    [[noreturn]] static void duplicate_key();
    // Hangs a node under one without a child there; null: as the root of an empty tree.
    void put(btree_node& node, btree_node* parent, bool behind);
    void get(btree_node& node);
    btree_node* outermost(bool last) const;
    static btree_node* neighbour(const btree_node& node, bool behind);

private:
    friend class btree_node;
    static uint32_t weight(const btree_node* node) { return count_of(node) + 1; }
    static void hang(btree_node& parent, bool behind, btree_node* child);
    static btree_node* rotate(btree_node& node, bool heavy);
    static btree_node* balance(btree_node& node);
    static btree_node* join(btree_node* before, btree_node& middle, btree_node* behind);
    static btree_node* merge(btree_node* before, btree_node* behind);
    static void settle(btree_node* from);
    static void take_out(btree_node& node);
    static void forget(btree_node* subtree);

    btree_node head_; // its first child is the root
};

// The order of keys: texts of every kind go by their bytes, all others by their value.
struct key_order {
    template <class A, class B>
    auto operator()(const A& key, const B& other) const {
        if constexpr (std::is_convertible_v<const B&, std::string_view>)
            return std::string_view(key) <=> std::string_view(other);
        else
            return std::compare_three_way()(static_cast<const B&>(key), other);
    }
};

// A tree of objects that are found by a key, which doesn't change while they are in it. Key is
// whatever std::invoke can apply to an object: a member, or a function where T is still incomplete.
// Order says how two keys compare to each other, as <=> or as an int.
template <class T, auto Key, class Node = btree_node, class Order = key_order>
class btree : public btree_base {
public:
    using iterator = detail::link_iterator<btree, T>;

    // An object with an equal key, or one that is in a tree already, ends the run.
    void put(T& object) {
        bool precedes;
        put_parent(object, precedes);
    }

    // The same; returns a neighbour of the new object in the order, or null when it is the first
    // one in the tree: it precedes that neighbour or follows it directly.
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

    void get(T& object) { btree_base::get(static_cast<Node&>(object)); } // takes it out

    // Each returns null when there is no such object. A null pointer as the key stands for one in
    // front of all others when searching upwards, and behind them when searching downwards.
    template <class K>
    T* find(const K& key) const {
        T* found = find_ge(key);
        return found && !is_null(key) && Order()(key, key_of(*found)) == 0 ? found : nullptr;
    }
    template <class K>
    T* find_ge(const K& key) const { // the first that is not less
        return is_null(key) ? first()
                            : search(
                                  true, [&](auto order) { return order <= 0; }, key);
    }
    template <class K>
    T* find_next(const K& key) const { // the first that is greater
        return is_null(key) ? first()
                            : search(
                                  true, [&](auto order) { return order < 0; }, key);
    }
    template <class K>
    T* find_le(const K& key) const { // the last that is not greater
        return is_null(key) ? last()
                            : search(
                                  false, [&](auto order) { return order >= 0; }, key);
    }
    template <class K>
    T* find_prev(const K& key) const { // the last that is less
        return is_null(key) ? last()
                            : search(
                                  false, [&](auto order) { return order > 0; }, key);
    }

    T* first() const { return as_object(outermost(false)); }
    T* last() const { return as_object(outermost(true)); }
    static T* next(const T& object) { return as_object(neighbour(node_of(object), true)); }
    static T* previous(const T& object) { return as_object(neighbour(node_of(object), false)); }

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

    // The outermost object on the side of the smaller ones, or of the greater, that fits.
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

// ---- Lists

class list_base;

// Base of an object that can stand in a list, in one at a time.
class list_element {
public:
    list_element() = default;
    list_element(const list_element&) = delete;
    list_element& operator=(const list_element&) = delete;

    bool in_list() const { return owner_; }
    void remove(); // from whatever list holds it

protected:
    ~list_element() { remove(); }

private:
    friend class list_base;

    list_element* next_ = nullptr;
    list_element* previous_ = nullptr;
    list_base* owner_ = nullptr;
};

// What all lists have in common.
class list_base {
public:
    list_base(const list_base&) = delete;
    list_base& operator=(const list_base&) = delete;

    size_t count() const { return count_; }
    bool empty() const { return !count_; }

protected:
    list_base() = default;
    ~list_base() { clear(); }

    void clear();
    // Puts it behind the other, or in front of all for null.
    bool put(list_element* behind, list_element& element);
    bool take_out(list_element& element); // false: it isn't in this list
    bool holds(const list_element& element) const { return element.owner_ == this; }
    static list_element* next(const list_element& element) { return element.next_; }
    static list_element* previous(const list_element& element) { return element.previous_; }

    list_element* first_ = nullptr;
    list_element* last_ = nullptr;

private:
    friend class list_element;
    size_t count_ = 0;
};

// A list of objects that belong to somebody else.
template <class T, class Element = list_element>
class list : public list_base {
public:
    using iterator = detail::link_iterator<list, T>;
    enum class place { before, behind };

    // Each returns false, and changes nothing, when the object is in a list already or the other
    // one isn't in this list.
    bool put_tail(T& object) { return put(last_, element_of(object)); }
    bool put_head(T& object) { return put(nullptr, element_of(object)); }
    bool insert_after(T* other, T& object) { // null: at the head
        return put(element_of(other), element_of(object));
    }
    bool insert_before(T* other, T& object) { // null: at the head
        return (!other || holds(element_of(*other))) &&
               insert_after(other ? previous(*other) : nullptr, object);
    }
    // Without another, `before` puts it at the tail and `behind` at the head.
    bool insert(place where, T* other, T& object) {
        if (where == place::behind)
            return insert_after(other, object);
        return other ? insert_before(other, object) : put_tail(object);
    }

    T* get_head() { // takes the first one out; null when empty
        T* taken = first();
        if (taken)
            remove(*taken);
        return taken;
    }
    bool remove(T& object) { return take_out(element_of(object)); } // false: not in this list
    using list_base::clear;                                         // takes all objects out

    T* first() const { return as_object(first_); }
    T* last() const { return as_object(last_); }
    static T* next(const T& object) { return as_object(list_base::next(element_of(object))); }
    static T* previous(const T& object) {
        return as_object(list_base::previous(element_of(object)));
    }

    iterator begin() const { return iterator(first()); }
    iterator end() const { return {}; }

private:
    static const Element& element_of(const T& object) { return object; }
    static Element& element_of(T& object) { return object; }
    static Element* element_of(T* object) { return object; }
    static T* as_object(list_element* element) {
        return static_cast<T*>(static_cast<Element*>(element));
    }
};

// A list that owns its objects and destroys them from the head.
template <class T, class Element = list_element>
class owning_list : private list<T, Element> {
    using base = list<T, Element>;

public:
    using typename base::iterator;

    ~owning_list() { clear(); }
    void clear() {
        while (get_head()) {
        }
    }

    // The object leaves any list that it was in.
    T& put_tail(std::unique_ptr<T> object) {
        object->Element::remove();
        base::put_tail(*object);
        return *object.release();
    }
    T& put_head(std::unique_ptr<T> object) {
        object->Element::remove();
        base::put_head(*object);
        return *object.release();
    }
    std::unique_ptr<T> get_head() { return std::unique_ptr<T>(base::get_head()); }
    // Hands the object over, so it is destroyed unless somebody takes it; none when it isn't here.
    std::unique_ptr<T> remove(T& object) {
        return std::unique_ptr<T>(base::remove(object) ? &object : nullptr);
    }

    using base::begin;
    using base::count;
    using base::empty;
    using base::end;
    using base::first;
    using base::last;
    using base::next;
    using base::previous;
};

// ---- Arrays

// Values or addresses, without order.
class int_array {
public:
    using value = uintptr_t;
    static constexpr size_t limit = 2048;

    void add(value v) { values_.push_back(v); }
    void add_head(value v) { values_.insert(values_.begin(), v); }
    bool add_unique(value v); // false: it was there
    bool add_head_unique(value v);

    bool contains(value v) const { return find(v) >= 0; }
    int find(value v) const; // the first index, or -1
    value get(int index) const { return has(index) ? values_[index] : 0; }
    void set(int index, value v);
    bool remove(value v); // the first of them
    bool remove_at(int index);
    void clear() { values_ = {}; }
    void move_to(int_array& other); // which is empty

    int count() const { return static_cast<int>(values_.size()); }
    bool has_room() const { return values_.size() < limit; } // asked by those who keep bounded sets
    auto begin() const { return values_.begin(); }
    auto end() const { return values_.end(); }

private:
    bool has(int index) const { return index >= 0 && index < count(); }

    std::vector<value> values_;
};

} // namespace tarv_os
