#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <cstddef>
#include <cstdint>
#include <optional>

class Camera;

/// For a camera that draws several pictures of the same moment, like the sides of a cube: while it lives, what the
/// camera alone was asked to draw before stays for all of them, however often its list is emptied.
///
///     const KeptDraws kept(camera.GetInstanceID());
///
/// Afterwards, the list's maker empties it. Main thread only.
class KeptDraws
{
public:
    explicit KeptDraws(int32_t cameraID);
    KeptDraws(const KeptDraws&) = delete;
    ~KeptDraws();

private:
    const int32_t m_CameraID;
    size_t m_PreviousCount;
};

/// Have one while a script lets a camera render. If the camera has yet to draw this frame by itself, what it was asked
/// to draw stays until then.
class KeptForTurn
{
public:
    explicit KeptForTurn(const Camera& camera);

    /// The camera has drawn the frame by itself, and its list starts over.
    static void EndTurn(const Camera& camera);

private:
    std::optional<KeptDraws> m_Kept;
};

/// Have one while a frame is drawn again after all cameras had their turn, as for large screenshots: they keep what
/// they alone were asked to draw for it.
class RepeatedDraws
{
public:
    RepeatedDraws();
    RepeatedDraws(const RepeatedDraws&) = delete;
    ~RepeatedDraws();

private:
    dynamic_array<int32_t> m_CameraIDs;
};
