// Speech engines and removal tools keep their loaded models for the next request. Steps that need the memory
// ask them to let go; a model still at work is waited for.
#pragma once

// Neither fails its caller: trouble is logged.
void release_tts_sessions();
void release_removal_tool_sessions();
