#pragma once

#include <glib-object.h>

#include <memory>

namespace tavro::desktop {

struct DropReference {
    void operator()(gpointer object) const { g_object_unref(object); }
};

// One reference to a GObject.
template <typename Object>
using Owned = std::unique_ptr<Object, DropReference>;

}  // namespace tavro::desktop
