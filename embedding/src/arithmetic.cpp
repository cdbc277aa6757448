#include "arithmetic.h"

#include <dnnl.h>
#include <omp.h>

#include <bit>
#include <cmath>
#include <cstdint>
#include <numbers>

#include "base/error.h"
#include "embedding/embedder.h"

// Compiles a function once for each width of vector registers; the processor's widest is chosen when the program
// starts. That choice is made before a sanitizer is ready.
#if defined(__x86_64__) && defined(__linux__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define FOR_EACH_VECTOR_WIDTH [[gnu::target_clones("avx512f", "avx2", "default")]]
#else
#define FOR_EACH_VECTOR_WIDTH
#endif

// The C library's exp and erf take one number at a time, and would cost as much as all the matrix products. The two
// functions below have no branch, so the compiler computes several at once, and they are right to a float's precision.
namespace tavro::embedding {

namespace {

// For x <= 0. It is 2^n * e^r with a whole n and a small r, for which a short Taylor series suffices.
inline float exp_of_negative(float x) {
    // Smaller results are as good as zero, and products with them would be denormal numbers, which are slow.
    constexpr float kLeast = -60;
    // Adding this rounds to a whole number and leaves that number in the lowest bits of the sum.
    constexpr float kRounder = 0x1.8p23F;
    // ln 2 in two parts, the first so short that n times it is exact.
    constexpr float kLn2High = 0.693359375F, kLn2Low = -2.12194440e-4F;
    x = x < kLeast ? kLeast : x;
    const float rounded = x * std::numbers::log2e_v<float> + kRounder;
    const float n = rounded - kRounder;
    const float r = x - n * kLn2High - n * kLn2Low;
    const float series =
        1 + r * (1 + r * (1.F / 2 + r * (1.F / 6 + r * (1.F / 24 + r * (1.F / 120 + r * (1.F / 720))))));
    return series * std::bit_cast<float>((std::bit_cast<std::uint32_t>(rounded) + 127) << 23);
}

// 1 - erf(x) for x >= 0, by formula 7.1.26 of Abramowitz and Stegun, whose error is below 1.5e-7.
inline float erfc_of_positive(float x) {
    const float t = 1 / (1 + 0.3275911F * x);
    const float polynomial =
        t * (0.254829592F + t * (-0.284496736F + t * (1.421413741F + t * (-1.453152027F + t * 1.061405429F))));
    return polynomial * exp_of_negative(-x * x);
}

}  // namespace

void multiply(ConstMatrix left, ConstMatrix right, Matrix result, Product how) {
    // oneDNN would otherwise keep a team of threads for every thread that ever called it.
    omp_set_num_threads(1);
    const auto size = [](std::size_t value) { return static_cast<dnnl_dim_t>(value); };
    const auto status = dnnl_sgemm('N', how.transpose_right ? 'T' : 'N', size(result.rows), size(result.columns),
                                   size(left.columns), how.factor, left.data, size(left.stride), right.data,
                                   size(right.stride), how.add_to_result ? 1 : 0, result.data, size(result.stride));
    if (status != dnnl_success) throw Error("a matrix product failed");
}

void add(std::span<float> values, std::span<const float> addends) {
#pragma omp simd
    for (std::size_t i = 0; i < values.size(); ++i) values[i] += addends[i];
}

FOR_EACH_VECTOR_WIDTH void softmax(std::span<float> values) {
    float largest = values[0], sum = 0;
#pragma omp simd reduction(max : largest)
    for (std::size_t i = 0; i < values.size(); ++i) largest = values[i] > largest ? values[i] : largest;
#pragma omp simd reduction(+ : sum)
    for (std::size_t i = 0; i < values.size(); ++i) {
        values[i] = exp_of_negative(values[i] - largest);
        sum += values[i];
    }
    const float share = 1 / sum;
#pragma omp simd
    for (std::size_t i = 0; i < values.size(); ++i) values[i] *= share;
}

FOR_EACH_VECTOR_WIDTH void gelu(std::span<float> values) {
#pragma omp simd
    for (std::size_t i = 0; i < values.size(); ++i) {
        const float x = values[i];
        const float tail = erfc_of_positive(std::fabs(x) * (std::numbers::sqrt2_v<float> / 2)) / 2;
        values[i] = x * (x < 0 ? tail : 1 - tail);
    }
}

void layer_norm(std::span<float> values, const float* scale, const float* shift, float epsilon) {
    const auto count = static_cast<float>(values.size());
    float sum = 0, squares = 0;
#pragma omp simd reduction(+ : sum)
    for (std::size_t i = 0; i < values.size(); ++i) sum += values[i];
    const float mean = sum / count;
#pragma omp simd reduction(+ : squares)
    for (std::size_t i = 0; i < values.size(); ++i) squares += (values[i] - mean) * (values[i] - mean);
    const float factor = 1 / std::sqrt(squares / count + epsilon);
#pragma omp simd
    for (std::size_t i = 0; i < values.size(); ++i) values[i] = (values[i] - mean) * factor * scale[i] + shift[i];
}

float similarity(std::span<const float> a, std::span<const float> b) {
    // Separate sums do not wait for each other. Their order is fixed, so equal vectors get equal scores.
    constexpr std::size_t kLanes = 16;
    float lanes[kLanes] = {};
    std::size_t i = 0;
    for (; i + kLanes <= a.size(); i += kLanes) {
#pragma GCC unroll 16
        for (std::size_t lane = 0; lane < kLanes; ++lane) lanes[lane] += a[i + lane] * b[i + lane];
    }
    float sum = 0;
    for (; i < a.size(); ++i) sum += a[i] * b[i];
    for (const float lane : lanes) sum += lane;
    return sum;
}

}  // namespace tavro::embedding
