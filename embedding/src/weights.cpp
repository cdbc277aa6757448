#include "weights.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <bit>
#include <cstdint>
#include <cstring>

#include "base/error.h"
#include "base/files.h"
#include "base/json_view.h"

namespace tavro::embedding {

namespace {

static_assert(std::endian::native == std::endian::little, "the file's numbers are used as they lie in memory");

std::vector<std::size_t> sizes_of(const Json& list) {
    std::vector<std::size_t> sizes;
    for (const auto& item : list) {
        if (!item.is_number_unsigned()) throw Error("the header holds a size that is no whole number");
        sizes.push_back(item.get<std::size_t>());
    }
    return sizes;
}

std::string_view bytes_at(std::string_view data, const std::vector<std::size_t>& offsets) {
    if (offsets.size() != 2 || offsets[0] > offsets[1] || offsets[1] > data.size())
        throw Error("a tensor lies outside the file");
    return data.substr(offsets[0], offsets[1] - offsets[0]);
}

}  // namespace

void Weights::Unmap::operator()(char* start) const { ::munmap(start, size); }

Weights::Mapping Weights::map_file(const std::filesystem::path& file) {
    const Descriptor source(::open(file.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!source || ::fstat(source.number(), &status) != 0) throw Error(std::strerror(errno));
    const auto size = static_cast<std::size_t>(status.st_size);
    void* start = ::mmap(nullptr, size, PROT_READ, MAP_PRIVATE, source.number(), 0);
    if (start == MAP_FAILED) throw Error(std::strerror(errno));
    return Mapping(static_cast<char*>(start), Unmap{size});
}

Weights::Weights(const std::filesystem::path& file) : mapping_(map_file(file)) {
    std::string_view rest(mapping_.get(), mapping_.get_deleter().size);
    std::uint64_t header_size = 0;
    if (rest.size() < sizeof header_size) throw Error("the file has no header");
    std::memcpy(&header_size, rest.data(), sizeof header_size);
    rest.remove_prefix(sizeof header_size);
    if (header_size > rest.size()) throw Error("the header ends outside the file");

    const auto header = parse_json(rest.substr(0, header_size));
    if (!header || !header->is_object()) throw Error("the header is no JSON object");
    const auto data = rest.substr(header_size);
    for (const auto& [name, entry] : header->items()) {
        if (name == "__metadata__") continue;
        const JsonView tensor(entry);
        tensors_[name] = {.type = tensor.text("dtype"),
                          .shape = sizes_of(tensor.list("shape")),
                          .bytes = bytes_at(data, sizes_of(tensor.list("data_offsets")))};
    }
}

const float* Weights::floats(const std::string& name, const std::vector<std::size_t>& shape) {
    const auto found = tensors_.find(name);
    if (found == tensors_.end()) throw Error(fmt::format("{} is missing", name));
    const Tensor& tensor = found->second;
    std::size_t count = 1;
    for (const auto size : shape) count *= size;
    if (tensor.type != "F32" || tensor.shape != shape || tensor.bytes.size() != count * sizeof(float))
        throw Error(fmt::format("{} is not F32 of the shape [{}]", name, fmt::join(shape, ",")));

    if (reinterpret_cast<std::uintptr_t>(tensor.bytes.data()) % alignof(float) == 0)
        return reinterpret_cast<const float*>(tensor.bytes.data());
    auto& copy = aligned_copies_.emplace_back(count);
    std::memcpy(copy.data(), tensor.bytes.data(), tensor.bytes.size());
    return copy.data();
}

}  // namespace tavro::embedding
