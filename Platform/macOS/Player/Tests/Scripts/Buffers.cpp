/*
 * Checks that numbers put into a raw graphics buffer before the first update can be read back some
 * frames later. Start fills the buffer, Update waits, reads, disposes of it, prints to standard
 * error and quits with code 0.
 */
#include "ScriptClasses/BatchRendererGroups.h"
#include "ScriptClasses/Script.h"

#include <cstdio>

using namespace QuarnEngine;

namespace
{
/// Gives the graphics card some numbers, and tells a few frames later what has become of them.
struct BufferWitness : MonoBehaviour
{
    void Start()
    {
        m_Buffer = New<GraphicsBuffer>(GraphicsBuffer::kRaw, 4, 4);
        m_Buffer->SetData(Array<int32_t>::New({3, 1, 4, 1}));
    }
    void Update()
    {
        constexpr int kLastFrame = 10;
        // Updates 1 to 9 return here, and the tenth reads the numbers back.
        if (++m_Frame < kLastFrame)
            return;
        auto* const numbers = Array<int32_t>::New(4);
        m_Buffer->GetData(numbers);
        m_Buffer->Dispose();
        fprintf(stderr, "numbers %d %d %d %d\n", (*numbers)[0], (*numbers)[1], (*numbers)[2], (*numbers)[3]);
        Application::Quit(0);
    }

private:
    GraphicsBuffer* m_Buffer = nullptr;
    int m_Frame = 0;
};

struct Declarations
{
    Declarations() { Class<BufferWitness, MonoBehaviour>("Game.BufferWitness"); }
} s_Declarations;
} // namespace
