#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory>
#include <new>
#include <stdexcept>
#include <utility>

namespace tavro {

// A vector that takes no more room than a pointer. Its elements and their number stand in one block of memory, which an
// empty one does not have, so millions of short ones take little more than what they hold. Elements must move without
// failing.
template <typename T>
class CompactVector {
  public:
    using value_type = T;
    using iterator = T*;
    using const_iterator = const T*;

    CompactVector() = default;
    CompactVector(const CompactVector& other) : CompactVector() {
        reserve(other.size());
        for (const auto& element : other) push_back(element);
    }
    CompactVector(CompactVector&& other) noexcept : block_(std::exchange(other.block_, nullptr)) {}
    CompactVector& operator=(CompactVector other) noexcept {
        std::swap(block_, other.block_);
        return *this;
    }
    ~CompactVector() {
        if (!block_) return;
        std::destroy(begin(), end());
        ::operator delete(block_);
    }

    std::size_t size() const { return block_ ? block_->size : 0; }
    bool empty() const { return size() == 0; }
    T* data() { return block_ ? reinterpret_cast<T*>(block_ + 1) : nullptr; }
    const T* data() const { return const_cast<CompactVector*>(this)->data(); }
    T* begin() { return data(); }
    T* end() { return data() + size(); }
    const T* begin() const { return data(); }
    const T* end() const { return data() + size(); }
    T& operator[](std::size_t index) { return data()[index]; }
    const T& operator[](std::size_t index) const { return data()[index]; }
    T& back() { return end()[-1]; }

    void reserve(std::size_t room) {
        if (room > this->room()) move_to_block_of(room);
    }
    template <typename... Parts>
    T& emplace_back(Parts&&... parts) {
        if (size() < room()) return add(std::forward<Parts>(parts)...);
        // The parts may refer to an element, which is about to move.
        T element(std::forward<Parts>(parts)...);
        move_to_block_of(std::max<std::size_t>(1, 2 * room()));
        return add(std::move(element));
    }
    void push_back(T element) { emplace_back(std::move(element)); }
    T* insert(const T* place, T element) {
        const auto index = place - begin();
        push_back(std::move(element));
        std::rotate(begin() + index, end() - 1, end());
        return begin() + index;
    }
    void pop_back() { erase(end() - 1, end()); }
    T* erase(const T* first, const T* last) {
        auto* const gap = const_cast<T*>(first);
        if (first == last) return gap;
        auto* const new_end = std::move(const_cast<T*>(last), end(), gap);
        std::destroy(new_end, end());
        block_->size = static_cast<std::uint32_t>(new_end - begin());
        return gap;
    }
    void resize(std::size_t size) {
        if (size < this->size()) erase(begin() + size, end());
        while (this->size() < size) emplace_back();
    }

  private:
    struct alignas(T) Block {
        std::uint32_t size, room;  // both count elements, which follow
    };

    std::size_t room() const { return block_ ? block_->room : 0; }
    template <typename... Parts>
    T& add(Parts&&... parts) {
        auto* const element = std::construct_at(end(), std::forward<Parts>(parts)...);
        ++block_->size;
        return *element;
    }
    void move_to_block_of(std::size_t room) {
        if (room > std::numeric_limits<std::uint32_t>::max()) throw std::length_error("a list is too long");
        CompactVector larger;
        larger.block_ = new (::operator new(sizeof(Block) + room * sizeof(T)))
            Block{static_cast<std::uint32_t>(size()), static_cast<std::uint32_t>(room)};
        std::uninitialized_move(begin(), end(), larger.begin());
        std::swap(block_, larger.block_);
    }

    Block* block_ = nullptr;
};

}  // namespace tavro
