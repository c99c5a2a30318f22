// On what the models run, and the file that tells programs beside this one about it and the settings.
#pragma once

#include "base/json.h"

bool cuda_in_use(); // whether models run on a graphics card; looked up once

// 2 to 4 threads serve Whisper best, whatever the machine has beyond.
unsigned optimal_whisper_threads(unsigned logical_processors);

Json config_bridge();
void write_config_bridge(); // into config/bridge.json of the data folder
