#pragma once

// What scripts call of the sound, by subject.

void BindAudioSourceCalls();
void BindAudioClipCalls();
void BindAudioFilterCalls();
void BindAudioSettingsCalls(); ///< the listener's, too
void BindAudioRecordingCalls();
void BindAudioPlayableCalls();
void BindAudioMixerCalls();
void BindAudioSampleProviderCalls();
void BindWebCamTextureCalls();
