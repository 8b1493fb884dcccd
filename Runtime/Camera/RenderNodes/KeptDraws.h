#pragma once

#include <cstddef>
#include <cstdint>

/// For a camera that draws several pictures of the same moment, like the sides of a cube: while it lives, what the
/// camera alone was asked to draw before stays for all of them, however often its list is emptied.
///
///     const KeptDraws kept(camera.GetInstanceID());
///
/// Afterwards, whoever made it empties the list. Main thread only.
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
