#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <cstddef>
#include <cstdint>
#include <optional>

class Camera;

/// Keeps the draws that a camera alone was asked for while it draws several pictures of the same moment, like the sides
/// of a cube: they stay for all of them, however often the camera's list is emptied.
///
///     const KeptDraws kept(camera.GetInstanceID());
///
/// Afterwards, the camera's list can be emptied again. Main thread only.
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

/// Keeps the draws that a camera was asked for while a script lets it render, if the camera has yet to draw this frame
/// by itself. Create one on the stack for that time.
class KeptForTurn
{
public:
    explicit KeptForTurn(const Camera& camera);

    /// Called when the camera has drawn the frame by itself: its list starts over.
    static void EndTurn(const Camera& camera);

private:
    std::optional<KeptDraws> m_Kept;
};

/// Lets cameras keep the draws that they alone were asked for while a frame is drawn again after all of them had their
/// turn, as for large screenshots. Create one on the stack for that time.
class RepeatedDraws
{
public:
    RepeatedDraws();
    RepeatedDraws(const RepeatedDraws&) = delete;
    ~RepeatedDraws();

private:
    dynamic_array<int32_t> m_CameraIDs;
};
