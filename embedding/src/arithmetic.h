#pragma once

#include <cstddef>
#include <span>

// The arithmetic of the encoder. Everything runs on the calling thread.
namespace tavro::embedding {

// Numbers that lie row by row, `stride` apart, so that some columns of a wider matrix are a matrix too.
template <typename Number>
struct MatrixView {
    Number* data;
    std::size_t rows;
    std::size_t columns;
    std::size_t stride = columns;

    std::span<Number> row(std::size_t index) const { return {data + index * stride, columns}; }
    MatrixView some_rows(std::size_t first, std::size_t count) const {
        return {data + first * stride, count, columns, stride};
    }
    MatrixView some_columns(std::size_t first, std::size_t count) const { return {data + first, rows, count, stride}; }
    operator MatrixView<const float>() const { return {data, rows, columns, stride}; }
};
using Matrix = MatrixView<float>;
using ConstMatrix = MatrixView<const float>;

struct Product {
    bool transpose_right = false;
    float factor = 1;
    bool add_to_result = false;
};
void multiply(ConstMatrix left, ConstMatrix right, Matrix result, Product how = {});

void add(std::span<float> values, std::span<const float> addends);
void softmax(std::span<float> values);
// The exact form, x * (1 + erf(x / sqrt 2)) / 2.
void gelu(std::span<float> values);
// Brings the values to a mean of 0 and a variance of 1, then scales and shifts each.
void layer_norm(std::span<float> values, const float* scale, const float* shift, float epsilon);

}  // namespace tavro::embedding
