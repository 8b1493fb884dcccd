#include "Runtime/Input/InputManager.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/GameData/Managers.h"
#include <gtest/gtest.h>
#include <cstdio>
using namespace GameData;
struct ZDraw : testing::Test, ObjectSystem { ZDraw() { input.Reset(); } InputManager& input = *MakeObject<InputManager>(); };
struct Setting { const char* label; float gravity, sensitivity, dead; bool snap, invert; };
static const Setting kSettings[] = {
 {"3/3 snap",3,3,.001f,true,false},{"3/3",3,3,.001f,false,false},{"g1 s3",1,3,0,false,false},{"g3 s1",3,1,0,false,false},
 {"g10 s1",10,1,0,false,false},{"g100 s1",100,1,0,false,false},{"g1000 s1000",1000,1000,0,false,false},{"g0 s3",0,3,0,false,false},{"g0 s3 snap",0,3,0,true,false},
 {"3/3 snap inv",3,3,0,true,true},{"3/3 inv",3,3,0,false,true},{"g3 s0.5 snap",3,.5f,0,true,false},{"g1 s1 snap inv",1,1,0,true,true}};
// right 0.2-0.8, left 0.75-1.4 (overlap), right tap 1.6-1.605, right 1.8-2.2, left 2.205-2.6
struct Press { float from, to; int key; };
static const Press kPresses[] = {{.2f,.8f,kKeyRightArrow},{.75f,1.4f,kKeyLeftArrow},{1.6f,1.605f,kKeyRightArrow},{1.8f,2.2f,kKeyRightArrow},{2.205f,2.6f,kKeyLeftArrow}};
TEST_F(ZDraw, Axes)
{
  StoredObject stored = DefaultInputManager();
  FILE* f = fopen("/tmp/keys-axes.csv", "w");
  for (const Setting& s : kSettings)
   for (int rate : {10,30,60,144,0})
   {
    StoredObject axis = stored; 
    axis["m_Axes"][0]["gravity"]=s.gravity; axis["m_Axes"][0]["sensitivity"]=s.sensitivity; axis["m_Axes"][0]["snap"]=s.snap; axis["m_Axes"][0]["invert"]=s.invert; axis["m_Axes"][0]["dead"]=s.dead;
    ReadStored(input, axis); input.ResetInputAxes();
    double t=0; int n=0; 
    while (t<3) {
      double dt = rate? 1.0/rate : (n%7==0?.12:n%3==0?.008:.02); ++n;
      double next=t+dt;
      // events in order
      std::vector<std::pair<double,std::pair<int,bool>>> ev;
      for (auto& p: kPresses) { if (p.from>=t&&p.from<next) ev.push_back({p.from,{p.key,true}}); if (p.to>=t&&p.to<next) ev.push_back({p.to,{p.key,false}}); }
      std::sort(ev.begin(),ev.end());
      for (auto& e: ev) input.SetKeyState(e.second.first,e.second.second);
      t=next;
      input.ProcessInput(float(dt));
      fprintf(f,"%s|%d|%.4f|%.4f|%.0f\n",s.label,rate,t,input.GetAxis("Horizontal"),input.GetAxisRaw("Horizontal"));
      input.InputEndFrame();
    }
   }
  fclose(f);
}
