#pragma once

/// Plays timelines: animations, sounds and scripts that belong together. Main thread only.
// Provisional: there are none.
class DirectorManager
{
public:
    void SetPaused(bool isPaused) {}
};

inline DirectorManager& GetDirectorManager()
{
    static DirectorManager s_Manager;
    return s_Manager;
}
