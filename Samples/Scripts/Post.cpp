/*
 * Fetches things over the network, one request after another, and puts them to use: a picture for
 * the object's own material, a clip for the music box, a mesh out of a bundle for the present.
 * Before that, ReadLetter asks another sender twice, first with the ordinary certificate check,
 * then with Seal's. Each request is waited for before its result is read.
 */
#include "Samples/Scripts/Post.h"

#include "ScriptClasses/Materials.h"
#include "ScriptClasses/Meshes.h"
#include "ScriptClasses/WebRequests.h"

#include <cstdlib>

namespace Lanterns
{
/// Knows one sender by the certificate, no matter who has signed it.
struct Seal : CertificateHandler
{
    bool ValidateCertificate(Array<uint8_t>* certificate) override
    {
        // FNV-1a with 32 bits: xor comes before the multiplication, which wraps around. One
        // changed byte gives another sum, so a renewed certificate needs a new number below.
        uint32_t hash = 2166136261U;
        for (const uint8_t byte : *certificate)
            hash = (hash ^ byte) * 16777619U;
        return hash == 0x4bc38aabU;
    }
};

IEnumerator* Post::ReadLetter(std::string sender)
{
    QuarnWebRequest* letter = QuarnWebRequest::Get(sender);
    letter->SetSuppressesErrors(true);
    co_yield letter->Send();
    Tell("A letter comes from a stranger. She doesn't open it: %s.", letter->GetError().c_str());
    letter = QuarnWebRequest::Get(sender);
    letter->SetCertificateHandler(New<Seal>());
    co_yield letter->Send();
    Tell("But she knows the seal. It says: \"%s\"", letter->GetDownloadHandler()->GetText().c_str());
}

IEnumerator* Post::Arrive()
{
    const char* sender = getenv("POST_OFFICE");
    const char* stranger = getenv("STRANGER");
    if (!sender || !stranger)
    {
        Tell("No post comes today.");
        co_return;
    }
    co_yield ReadLetter(stranger);

    // Address and path are simply joined, and the paths bring their slash, so POST_OFFICE has to
    // end without one.
    const auto get = [office = std::string(sender)](const char* path, DownloadHandler* handler)
    { return New<QuarnWebRequest>(office + path, QuarnWebRequest::kGet, handler); };
    auto* picture = New<DownloadHandlerTexture>();
    QuarnWebRequest* request = get("/picture", picture);
    co_yield request->Send();
    Texture2D* painting = picture->GetTexture();
    GetComponent<MeshRenderer>()->GetMaterial()->SetTexture(Shader::PropertyToID("_MainTex"), painting);
    const std::string from = request->GetURL();
    // Only what follows the last slash is told, "picture" here. Without a slash, npos + 1 is 0 and
    // the whole address stays.
    Tell("A picture comes from %s, %d by %d inches.", from.substr(from.rfind('/') + 1).c_str(), painting->GetWidth(),
         painting->GetHeight());

    auto* tune = New<DownloadHandlerAudioClip>("tune.wav");
    co_yield get("/tune.wav", tune)->Send();
    musicBox->SetClip(tune->GetAudioClip());
    musicBox->Play();
    Tell("A music box plays for %g seconds.", tune->GetAudioClip()->GetLength());

    auto* parcel = New<DownloadHandlerAssetBundle>("parcel");
    co_yield get("/parcel", parcel)->Send();
    AssetBundle* contents = parcel->GetAssetBundle();
    Mesh* star = contents->LoadAsset<Mesh>("star");
    // false lets the bundle go but keeps the star, which is still needed.
    contents->Unload(false);
    present->SetSharedMesh(star);
    // Nine indices, or three triangles, count as one point: 45 indices make 5.
    Tell("In a parcel lies a star with %d points.", int(star->GetTriangles()->Length()) / 9);
    co_yield nullptr;
    co_yield nullptr;
    TakePicture("the post");
    co_yield New<WaitForSeconds>(0.1F);
}

static const auto s_Seal = Class<Seal, CertificateHandler>("Lanterns.Seal");
static const auto s_Post =
    Class<Post, MonoBehaviour>("Lanterns.Post").Field("musicBox", &Post::musicBox).Field("present", &Post::present);
} // namespace Lanterns
