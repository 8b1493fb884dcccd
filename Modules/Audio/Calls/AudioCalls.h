#pragma once

/// What scripts call of the sound.
void RegisterAudioCalls();
