/*
 * Defines a registration function with an empty body, so calling it binds nothing.
 */
#include "Modules/Audio/Calls/AudioCalls.h"

void RegisterAudioCalls() {}
