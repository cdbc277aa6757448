#pragma once

#include <cstddef>
#include <filesystem>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// The safetensors format: 8 bytes that tell the length of a header (little-endian), the header, and the data. The
// header is a JSON object that gives each tensor's `dtype`, `shape` and `data_offsets`; the offsets count from its end.
namespace tavro::embedding {

// A weights file, mapped into memory. Its pages are read from the disk when they are first used.
class Weights {
  public:
    // Refuses a file whose header is damaged or points outside it.
    explicit Weights(const std::filesystem::path& file);

    bool has(const std::string& name) const { return tensors_.contains(name); }

    // The numbers of a tensor, row by row, for as long as this lives. Refuses one that is missing, is not made of
    // 32-bit floats or has another shape.
    const float* floats(const std::string& name, const std::vector<std::size_t>& shape);

  private:
    struct Tensor {
        std::string type;
        std::vector<std::size_t> shape;
        std::string_view bytes;
    };
    struct Unmap {
        std::size_t size;
        void operator()(char* start) const;
    };
    using Mapping = std::unique_ptr<char, Unmap>;
    static Mapping map_file(const std::filesystem::path& file);

    Mapping mapping_;
    std::map<std::string, Tensor> tensors_;
    // The format does not promise that a tensor begins at a multiple of four bytes. Those that do not are copied.
    std::list<std::vector<float>> aligned_copies_;
};

}  // namespace tavro::embedding
