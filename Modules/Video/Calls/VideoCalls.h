#pragma once

// These bind the video module's internal calls.
void BindVideoPlayerCalls();
void BindVideoClipCalls();
void BindVideoPlaybackCalls();
