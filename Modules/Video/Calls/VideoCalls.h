#pragma once

// The video module's internal calls.
void BindVideoPlayerCalls();
void BindVideoClipCalls();
void BindVideoPlaybackCalls();
