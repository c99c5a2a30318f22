// Owners of what GLib gives, for folders that link it.
#pragma once

#include <memory>

#include <gio/gio.h>

#include "base/released_by.h"

template <class Object>
using GObjectHandle = std::unique_ptr<Object, ReleasedBy<g_object_unref>>;
using GText = std::unique_ptr<char, ReleasedBy<g_free>>;
using GTexts = std::unique_ptr<char*, ReleasedBy<g_strfreev>>;
using GErrorHandle = std::unique_ptr<GError, ReleasedBy<g_error_free>>;
using GBytesHandle = std::unique_ptr<GBytes, ReleasedBy<g_bytes_unref>>;
using GVariantHandle = std::unique_ptr<GVariant, ReleasedBy<g_variant_unref>>;
