#include "definitions/visible_streams.h"

#include "definitions/whole_sight.h"

namespace tavro {

VisibleStreams::VisibleStreams(const Caller& caller)
    : sight_(caller.sight()), earlier_(*store_reader(caller.store), sight_) {
    if (sight_.sees_everything()) return;
    whole_.emplace();
    for (const auto& stream : all_streams(*store_reader(caller.store)))
        if (sees_stream_whole(sight_, stream)) whole_->emplace(stream.connector, stream.name);
}

}  // namespace tavro
