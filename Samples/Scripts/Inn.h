#pragma once

#include "Samples/Scripts/Story.h"

namespace Lanterns
{
/// A menu with round corners hangs in an inn. People play dice there.
struct Inn : MonoBehaviour
{
    IEnumerator* Read();
    void OnGUI();

private:
    bool m_IsHanging = false;
    bool m_HasWon = false;
};
} // namespace Lanterns
