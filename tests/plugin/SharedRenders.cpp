// Client processes with the delivered plug-in render one picture.
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "cinema/BaseBitmap.h"

namespace fs = std::filesystem;

namespace {

// A lamp before a wall and a cube, whose textures have one name in folders beside the document. Passes are few and
// small, clients start beside others.
class SharedRenders : public testing::Test {
 protected:
  SharedRenders() {
    fs::create_directories(work);
    fs::create_directories(folder / "maps");
    AutoAlloc<BaseBitmap> map;
    map->Init(2, 2);
    // Covers all four pixels, (0, 0) to (1, 1), with a colour each: (0, 0) gets 30, 120, 30 and
    // (1, 1) gets 250, 120, 250. A turned or mirrored texture would therefore look different.
    for (int i = 0; i < 4; ++i) map->SetPixel(i / 2, i % 2, i % 2 ? 250 : 30, 120, i / 2 ? 250 : 30);
    map->Save(Filename((folder / "maps/tiles.png").c_str()), PNG, nullptr, {});
    fs::create_directories(folder / "more");
    // The second texture is plain green under the same file name, so mixing up the two would
    // change the picture.
    for (int i = 0; i < 4; ++i) map->SetPixel(i / 2, i % 2, 20, 250, 20);
    map->Save(Filename((folder / "more/tiles.png").c_str()), PNG, nullptr, {});
    std::ofstream(folder / "wall.json") << R"({ "cinema": 1,
      "materials": [ { "type": 5703, "id": "tiles", "params": { "8000": { "link": "map" } },
                       "shaders": [ { "type": 5833, "id": "map", "params": { "1000": { "file": "maps/tiles.png" } } } ] },
                     { "type": 1032100, "id": "green", "params": { "4301": { "link": "map2" } },
                       "shaders": [ { "type": 1036473, "id": "map2", "params": { "11520": { "file": "more/tiles.png" } } } ] } ],
      "objects": [ { "type": 5100, "points": [[-100,-100,0],[-100,100,0],[100,100,0],[100,-100,0]],
                     "polygons": [[0,1,2,3]], "tags": [ { "type": 5616, "material": "tiles", "params": { "1004": 6 } },
                                                        { "type": 5671, "uvw": [[[0,0,0],[0,1,0],[1,1,0],[1,0,0]]] } ] },
                   { "type": 5159, "params": { "1100": [50, 50, 50] }, "tags": [ { "type": 5616, "material": "green" } ] },
                   { "type": 1032104, "pos": [0, 100, -300], "params": { "6125": 100 } },
                   { "type": 5103, "id": "cam", "pos": [0, 0, -300] } ], "camera": "cam",
      "render": [ { "params": { "5300": 1030480, "5008": 64, "5009": 48, "5036": true }, "videoPosts": [ { "type": 1030480 } ] } ] })";
  }
  ~SharedRenders() override { fs::remove_all(folder); }

  // $host opens the document; what it says is in the log, and `await` reads it there. Clients inherit the working
  // folder: there they must not find the files of the job.
  int run(std::string const& script) {
    // Scripts run in the work folder, one below the document, so pictures and log land there.
    // `await` needs $server to be set by the script, and it also returns when that process has
    // ended, so a crash cannot hang the test.
    std::ofstream(folder / "run.sh")
        << "cd " << work.string()
        << "\nhost='" BINARY_DIR
           "/bin/cinemahost --api 24111 --cpus 1 --write cache "
           "--plugins " BINARY_DIR
           "/plugins/S24 --open ../wall.json'\n"
           "await() { while kill -0 $server && ! grep -q \"$1\" log; do sleep 0.1; done; }\n"
        << script;
    int const status = std::system(("sh " + (folder / "run.sh").string()).c_str());
    std::ifstream log(work / "log");
    said.assign(std::istreambuf_iterator<char>(log), {});
    return WEXITSTATUS(status);
  }

  // The largest difference between the means of 16 x 16 pixels, of 255.
  double compare(char const* one, char const* other) {
    AutoAlloc<BaseBitmap> a, b;
    // A picture that cannot be read counts as the largest possible difference.
    if (a->Init(Filename((work / one).c_str())) != 1 || b->Init(Filename((work / other).c_str())) != 1) return 255;
    double largest = 0;
    for (Int32 left = 0; left < 64; left += 16)
      for (Int32 top = 0; top < 48; top += 16) {
        // One row for each picture, with red, green, blue and alpha. A block adds up to at most
        // 256 * 255 = 65280. Comparing means instead of pixels lets the noise of two separate
        // renders even out.
        Int32 sums[2][4] = {};
        for (Int32 i = 0; i < 256; ++i)
          for (int k = 0; k < 2; ++k) {
            Int32 r, g, b_, alpha;
            BaseBitmap* const picture = k ? b : a;
            picture->GetPixel(left + i % 16, top + i / 16, r, g, b_);
            sums[k][0] += r, sums[k][1] += g, sums[k][2] += b_;
            BaseBitmap* const channel = picture->GetAlphaChannel(0);
            if (!channel) return 255;
            // Only alpha matters here; g and b_ have been added already and merely take the other
            // two values.
            channel->GetPixel(left + i % 16, top + i / 16, alpha, g, b_);
            sums[k][3] += alpha;
          }
        // Sums that differ by 1024 give 4, the limit that the tests set for equal pictures.
        for (int c = 0; c < 4; ++c) largest = std::max(largest, std::abs(sums[0][c] - sums[1][c]) / 256.0);
      }
    return largest;
  }

  static constexpr Int32 PNG = 9001;
  // The order matters: members are initialised as they are declared, and work is built from
  // folder.
  fs::path const folder = fs::temp_directory_path() / ("nubrix_shared_" + std::to_string(getpid())),
                 work = folder / "work";
  std::string said;
};

}

// In both protocols, which choose in different ways when clients send.
TEST_F(SharedRenders, GiveThePictureOfOneMachine) {
  // The first shared render starts the log anew and the second appends to it, so the text checked
  // below covers both of them, without the render that was made alone.
  ASSERT_EQ(run("$host --set renderer/2501=200 --render alone.png > log 2>&1 &&\n"
                "$host --set renderer/2501=200 --net-clients 2 --render shared.png > log 2>&1 &&\n"
                "$host --set renderer/2501=200 --set renderer/2801=3 --net-clients 2 --render asked.png >> log 2>&1"),
            0)
      << said;
  EXPECT_LT(compare("alone.png", "shared.png"), 4) << said;
  EXPECT_LT(compare("alone.png", "asked.png"), 4) << said;
  EXPECT_EQ(said.find("cannot be"), std::string::npos) << said;  // the texture came from the server
}

// `env` runs what follows it, as `ssh` does elsewhere.
TEST_F(SharedRenders, ComeFromTheMachinesThatAnswer) {
  // With TMPDIR set to the working folder, temporary folders of the client would appear where the
  // loop below looks for them. The command nowhere does not exist, and the render has to succeed
  // without it.
  ASSERT_EQ(run("$host --set renderer/2501=20 --net-on 'env TMPDIR=.' --net-on nowhere --render shared.png > log 2>&1"),
            0)
      << said;
  EXPECT_NE(said.find("nowhere does not take part"), std::string::npos) << said;
  EXPECT_NE(said.find("passes from env"), std::string::npos) << said;
  for (auto const& file : fs::directory_iterator(work))
    EXPECT_FALSE(file.path().filename().string().starts_with("cinemahost-")) << file.path();
}

// As `ssh` does, this one joins the words, and another shell splits them.
TEST_F(SharedRenders, ComeOverSshWhateverTheNameOfAFolderHolds) {
  // Stands in for ssh: "$*" makes one string of all arguments, and the inner shell parses it
  // again, so words survive only if they were quoted for that second reading.
  std::ofstream(folder / "ssh") << "#!/bin/sh\nexec sh -c \"$*\"\n";
  fs::permissions(folder / "ssh", fs::perms::owner_all);
  for (std::string const way : {"../ssh", "env A=1 ../ssh"}) {
    // The folder's name holds spaces, an apostrophe and a command. The backslash keeps the local
    // shell from running it; if a later shell does, the file named ran gives it away. The sed call
    // takes the usual --plugins option out so that the odd folder replaces it, and ln -n replaces
    // the link of the first pass instead of following it.
    ASSERT_EQ(run("way='" + way + R"('
plugins="$PWD/the user's \$(touch ran) plug-ins"
ln -sfn ")" BINARY_DIR R"(/plugins/S24" "$plugins"
$(echo "$host" | sed 's/--plugins [^ ]*//') --plugins "$plugins" --set renderer/2501=20 --net-on "$way" --render shared.png > log 2>&1
)"),
              0)
        << said;
    EXPECT_NE(said.find("passes from " + way), std::string::npos) << said;
    EXPECT_FALSE(fs::exists(work / "ran")) << way;
  }
}

// Also from a home that cannot be written.
TEST_F(SharedRenders, TellOnceWhatAllOfThemMiss) {
  fs::remove(folder / "more/tiles.png");
  // Cuts the host's command around its --write option to put in a folder that cannot be made. The
  // server and both clients then lack the same texture, yet the error output must be a single
  // line.
  ASSERT_EQ(run("${host%--write*} --write /proc/none ${host#*--write cache} --set renderer/2501=20 --net-clients 2 "
                "--render shared.png > log 2> errors && cat errors && [ $(wc -l < errors) = 1 ]"),
            0)
      << said;
  EXPECT_NE(said.find("s, 1 warning\n"), std::string::npos) << said;
  EXPECT_NE(said.find("passes from Client 2"), std::string::npos) << said;
}

// It keeps them for the next picture.
TEST_F(SharedRenders, ShowTexturesThatHaveChangedSinceTheLastOne) {
  // Runs between the two renders and puts the green texture in the place of the coloured one,
  // under the same path.
  std::ofstream(folder / "change.py") << "import shutil\nshutil.copy('../more/tiles.png', '../maps/tiles.png')\n";
  ASSERT_EQ(
      run("host=\"$host --set renderer/2501=200\"\n"
          "$host --net-on 'env TMPDIR=.' --render before.png --python ../change.py --render after.png > log 2>&1 &&\n"
          "$host --render alone.png >> log 2>&1"),
      0)
      << said;
  EXPECT_GT(compare("before.png", "after.png"), 20) << said;
  // A new process that has only ever seen the changed texture gives the picture to compare with.
  EXPECT_LT(compare("alone.png", "after.png"), 4) << said;
}

// Also the frames that follow.
TEST_F(SharedRenders, AreEndedHereWhenTheLastMachineHasGone) {
  // Waits for a first chunk, so the client is known to take part when it is killed. It is the
  // server's only child, which pgrep finds by its parent. Both frames must still be there, though
  // the second begins without any client.
  ASSERT_EQ(run(R"($host --set renderer/2501=800 --net-clients 1 --frame 0-1 --render shared.png > log 2>&1 &
server=$!
await 'preview render chunk'
kill -9 $(pgrep -P $server)
wait $server || exit 1
[ -e shared0000.png ] && [ -e shared0001.png ]
)"),
            0)
      << said;
  EXPECT_NE(said.find("This one renders the rest"), std::string::npos) << said;
}

// The first frame may be over before the machine is. The next one there clears up behind it, and takes nothing else.
TEST_F(SharedRenders, HaveLostMachinesBackWithTheNextFrame) {
  // The folder with the novel shares the prefix of the temporary ones and must survive. Both
  // clients use the same folder, but ./ makes their names differ in the log. Three lines of 'takes
  // part' mean two at the start and one for the return. At the end one cinemahost- folder may be
  // left, which is that with the novel.
  ASSERT_EQ(run(R"(mkdir cinemahost-notes
echo 'months of work' > cinemahost-notes/novel
$host --set renderer/2501=800 --net-on 'env TMPDIR=.' --net-on 'env TMPDIR=./' --frame 0-2 --render shared.png > log 2>&1 &
server=$!
await 'chunk .* from env TMPDIR=./'
kill -9 $(pgrep -P $server | tail -n 1)
wait $server || exit 1
[ $(grep -c 'takes part' log) = 3 ] && [ -e shared0002.png ] || exit 2
[ -e cinemahost-notes/novel ] && [ $(ls -d cinemahost-* | wc -l) = 1 ]
)"),
            0)
      << said;
}

TEST_F(SharedRenders, GoOnWithoutAClientAndLeaveNothingBehind) {
  // The list of clients is taken before one is killed, so that both can be checked at the end.
  // Interrupted, the server must still end with 0 and leave a picture. The exit codes tell the
  // failures apart: 4 for no clients, 1 for the server, 2 for a client that still runs, 3 for a
  // folder left in the cache.
  ASSERT_EQ(run(R"($host --net-clients 2 --render shared.png > log 2>&1 &
server=$!
await 'preview render chunk'
clients=$(pgrep -P $server)
[ -n "$clients" ] || exit 4
kill -9 $(echo $clients | cut -d' ' -f1)
await 'has left'
kill -INT $server
wait $server || exit 1
for client in $clients; do kill -0 $client 2> /dev/null && exit 2; done
ls -d cache/client-* 2> /dev/null && exit 3
[ -e shared.png ]
)"),
            0)
      << said;
}

// Killed, it cannot say goodbye; a frozen client wakes up by itself.
TEST_F(SharedRenders, EndWithTheirServer) {
  // One client is stopped before the server dies, so it cannot notice the end at once. The loop
  // gives both up to 600 * 0.1 = 60 seconds to go. Since the server had no chance to clear up, the
  // last line checks that the clients' folders have gone as well.
  ASSERT_EQ(run(R"($host --net-clients 2 --render shared.png > log 2>&1 &
server=$!
await 'preview render chunk'
clients=$(pgrep -P $server)
[ -n "$clients" ] || exit 4
kill -STOP $(echo $clients | cut -d' ' -f1)
kill -9 $server
for i in $(seq 600); do
  left=0
  for client in $clients; do kill -0 $client 2> /dev/null && left=1; done
  [ $left = 0 ] && break
  sleep 0.1
done
[ $left = 0 ] || exit 2
! ls -d cache/client-* 2> /dev/null
)"),
            0)
      << said;
}
