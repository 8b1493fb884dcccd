#include "Runtime/Graphics/Mesh.h"

void Mesh::MainThreadCleanup()
{
    while (!m_Users.IsEmpty())
    {
        MeshUser& user = *m_Users.GetFirst();
        user.m_MeshNode.Unlink();
        user.OnMeshDestroyed();
    }
    if (m_DrawData.geometry)
        m_DrawData.geometry->Release();
    m_DrawData = {};
}
