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
/// At some moments of it, scripts may destroy no game object or component at once. Assets they may.
bool MayScriptsDestroy();
