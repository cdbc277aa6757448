/*
 * Lists the streams that a person sees whole; the list stays absent when they see everything, and
 * an empty one means none.
 */
#include "connectors/visible_streams.h"

#include "connectors/whole_sight.h"

namespace tavro {

VisibleStreams::VisibleStreams(Store& store, const Person& person) {
    const Sight sight(store, person);
    if (sight.sees_everything()) return;
    whole_.emplace();
    for (const auto& [shape, entry] : all_streams(*store_reader(store)))
        if (sees_stream_whole(sight, shape)) whole_->emplace(shape.connector, shape.name);
}

}  // namespace tavro
