#pragma once

// Each of these binds the calls of one subject.

void BindAudioSourceCalls();
void BindAudioClipCalls();
void BindAudioFilterCalls();
void BindAudioSettingsCalls(); ///< the listener's, too
void BindAudioRecordingCalls();
void BindAudioPlayableCalls();
void BindAudioMixerCalls();
void BindAudioSampleProviderCalls();
void BindWebCamTextureCalls();
