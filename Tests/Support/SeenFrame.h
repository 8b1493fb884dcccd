#pragma once

#include <functional>

class ToldStory;

/// A frame in the middle of a story. In every other one, scripts change something while it is drawn, up to three times:
/// as soon as they hear of a camera, or of what it sees.
///
///     SeeFrame(story, [this] { Look(); }, [&] { Change(story); });
void SeeFrame(ToldStory& story, const std::function<void()>& look, const std::function<void()>& change);

/// While scripts act in such a frame.
bool IsFrameSeen();
/// Whether scripts may destroy game objects and components at once at this moment. Assets they may always destroy.
bool MayScriptsDestroy();
