#pragma once

inline constexpr const char* PIPELINE_LOG = "lumastra_lib::pipeline";
