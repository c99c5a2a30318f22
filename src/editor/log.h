#pragma once

inline constexpr const char* EDITOR_LOG = "lumastra_lib::services::editor";
