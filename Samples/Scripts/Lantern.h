#pragma once

#include "Samples/Scripts/Story.h"

namespace Lanterns
{
/// Stands in the street, and tells what happens to it.
struct Lantern : MonoBehaviour
{
    float oil = 0;      // in hours
    bool isOld = false; // then it tells its whole life

    void Awake() { Remember("wakes"); }
    void OnEnable() { Remember("is there"); }
    void Start() { Remember("starts"); }
    void FixedUpdate();
    void Update();
    void LateUpdate();
    void OnDisable() { Remember("rests"); }
    void OnDestroy() { Remember("is gone"); }

    /// A message from the one who lights it.
    void OnLit(std::string who);

    bool IsLit() const { return m_IsLit; }

private:
    void Remember(const char* event);

    bool m_IsLit = false;
    int32_t m_Steps = 0, m_Updates = 0, m_LateUpdates = 0;
};
} // namespace Lanterns
