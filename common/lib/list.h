// Lists that link objects through a base class and allocate no memory. Only owning_list owns its
// objects. An object that is destroyed leaves its list automatically. An object in several lists
// has one base class for each.
//
//     struct arp_entry : list_element { ... };
//     list<arp_entry> by_age;
#pragma once

#include "common/lib/link_iterator.h"

#include <memory>

namespace tarv_os {

class list_base;

// Base class of objects that can be in a list, one list at a time.
class list_element {
public:
    list_element() = default;
    list_element(const list_element&) = delete;
    list_element& operator=(const list_element&) = delete;

    bool in_list() const { return owner_; }
    void remove(); // removes this element from its list, if it is in one

protected:
    ~list_element() { remove(); }

private:
    friend class list_base;

    list_element* next_ = nullptr;
    list_element* previous_ = nullptr;
    list_base* owner_ = nullptr;
};

// Common base of all lists.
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
    // Inserts the element after `after`, or at the head if that is null.
    bool put(list_element* after, list_element& element);
    bool detach(list_element& element); // false if the element isn't in this list
    bool holds(const list_element& element) const { return element.owner_ == this; }
    static list_element* next(const list_element& element) { return element.next_; }
    static list_element* previous(const list_element& element) { return element.previous_; }

    list_element* first_ = nullptr;
    list_element* last_ = nullptr;

private:
    friend class list_element;
    size_t count_ = 0;
};

// A list that doesn't own its objects.
template <class T, class Element = list_element>
class list : public list_base {
public:
    using iterator = link_iterator<list, T>;
    enum class place { before, after };

    // The functions that insert an object return false and change nothing if the object is already
    // in a list, or if `other` isn't in this list.
    bool put_tail(T& object) { return put(last_, element_of(object)); }
    bool put_head(T& object) { return put(nullptr, element_of(object)); }
    bool insert_after(T* other, T& object) { // inserts at the head if `other` is null
        return put(element_of(other), element_of(object));
    }
    bool insert_before(T* other, T& object) { // inserts at the head if `other` is null
        return (!other || holds(element_of(*other))) &&
               insert_after(other ? previous(*other) : nullptr, object);
    }
    // If `other` is null, `before` appends at the tail and `after` inserts at the head.
    bool insert(place where, T* other, T& object) {
        if (where == place::after)
            return insert_after(other, object);
        return other ? insert_before(other, object) : put_tail(object);
    }

    T* get_head() { // removes and returns the first object; null if empty
        T* taken = first();
        if (taken)
            remove(*taken);
        return taken;
    }
    // False if the object isn't in this list.
    bool remove(T& object) { return detach(element_of(object)); }
    using list_base::clear; // removes all objects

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

    // Adds an object at the tail, and removes it from any other list.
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
    // Removes an object and passes its ownership to the caller. Returns null if the object isn't in
    // this list.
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

} // namespace tarv_os
