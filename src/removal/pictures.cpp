#include "removal/pictures.h"

#include <exiv2/exiv2.hpp>
#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include "base/error_text.h"
#include "base/files.h"
#include "media/frames.h"
#include "removal/opencv.h"

namespace {

// What the colours of a photo mean; OpenCV passes over it.
std::string read_color_profile(const fs::path& file)
{
    static const bool ready = Exiv2::XmpParser::initialize(); // the first picture would, on any thread
    (void)ready;
    try {
        auto image = Exiv2::ImageFactory::open(file.string());
        image->readMetadata();
        const Exiv2::DataBuf& profile = *image->iccProfile();
        const std::string bytes(reinterpret_cast<const char*>(profile.pData_), profile.size_);
        // One for grey or for ink would not fit what we read and write.
        return std::string_view(bytes).substr(0, 20).ends_with("RGB ") ? bytes : "";
    } catch (const Exiv2::AnyError&) { // a kind of file that has none
        return {};
    }
}

Result<std::string> with_color_profile(std::span<const std::uint8_t> png, const std::string& profile)
{
    try {
        auto image = Exiv2::ImageFactory::open(png.data(), static_cast<long>(png.size()));
        image->readMetadata();
        Exiv2::DataBuf copy(reinterpret_cast<const Exiv2::byte*>(profile.data()),
                            static_cast<long>(profile.size()));
        image->setIccProfile(copy);
        image->writeMetadata();
        Exiv2::BasicIo& written = image->io();
        written.open();
        const Exiv2::DataBuf bytes = written.read(static_cast<long>(written.size()));
        return std::string(reinterpret_cast<const char*>(bytes.pData_), bytes.size_);
    } catch (const Exiv2::AnyError& error) {
        return failure("The colour profile was not written: {}", error.what());
    }
}

}

bool is_picture(const fs::path& file)
{
    try {
        return cv::haveImageReader(file.string());
    } catch (const cv::Exception&) { // a file that cannot be opened
        return false;
    }
}

Result<Picture> read_picture(const fs::path& file, std::stop_token stop)
{
    if (!is_picture(file))
        return Picture{TRY(read_film_frame(file, 0, std::move(stop))), {}};
    return with_opencv([&]() -> Result<Picture> {
        Picture picture{cv::imread(file.string(), cv::IMREAD_COLOR), {}};
        if (picture.colors.empty())
            return coded_failure("ERR_INVALID_PARAM", "{} cannot be read as a picture", file.string());
        // Turned pictures are photos, which have no alpha.
        cv::Mat stored = cv::imread(file.string(), cv::IMREAD_UNCHANGED);
        if (stored.channels() == 4 && stored.size() == picture.colors.size()) {
            cv::extractChannel(stored, picture.alpha, 3);
            if (picture.alpha.depth() == CV_16U)
                picture.alpha.convertTo(picture.alpha, CV_8U, 1 / 257.0);
        }
        picture.color_profile = read_color_profile(file);
        return picture;
    });
}

Result<cv::Mat> read_film_frame(const fs::path& film, double seconds, std::stop_token stop)
{
    StagingGuard frame(staging_path_beside(fs::temp_directory_path() / "lumastra-frame", "png"));
    TRY(extract_frame(film, seconds, frame.path(), 0, std::move(stop)));
    return with_opencv([&]() -> Result<cv::Mat> {
        cv::Mat picture = cv::imread(frame.path().string(), cv::IMREAD_COLOR);
        if (picture.empty())
            return failure("{} has no readable frame at {:.3f} s", film.string(), seconds);
        return picture;
    });
}

Result<> write_png(const fs::path& file, const Picture& picture)
{
    return with_opencv([&]() -> Result<> {
        cv::Mat whole = picture.colors;
        if (!picture.alpha.empty()) {
            cv::cvtColor(picture.colors, whole, cv::COLOR_BGR2BGRA);
            cv::insertChannel(picture.alpha, whole, 3);
        }
        std::vector<std::uint8_t> bytes;
        cv::imencode(".png", whole, bytes);
        if (!picture.color_profile.empty())
            return write_file_atomic(file, TRY(with_color_profile(bytes, picture.color_profile)));
        return write_file_atomic(file, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    });
}

Result<cv::Mat> read_mask(std::span<const std::uint8_t> png)
{
    return with_opencv([&]() -> Result<cv::Mat> {
        if (png.empty())
            return coded_failure("ERR_INVALID_PARAM", "Mask is empty");
        const cv::Mat bytes(1, static_cast<int>(png.size()), CV_8U, const_cast<std::uint8_t*>(png.data()));
        cv::Mat picture = cv::imdecode(bytes, cv::IMREAD_UNCHANGED), red;
        if (picture.empty() || picture.depth() != CV_8U)
            return coded_failure("ERR_INVALID_PARAM", "Mask is no picture");
        cv::extractChannel(picture, red, picture.channels() < 3 ? 0 : 2);
        if (picture.channels() == 4) { // what is nearly transparent was rubbed out
            cv::Mat alpha;
            cv::extractChannel(picture, alpha, 3);
            cv::multiply(red, alpha, red, 1 / 255.0);
        }
        return cv::Mat(red > 128);
    });
}

Result<cv::Mat> fit_mask(const cv::Mat& mask, cv::Size size)
{
    return with_opencv([&]() -> Result<cv::Mat> {
        cv::Mat fitted;
        cv::resize(mask, fitted, size, 0, 0, cv::INTER_NEAREST);
        if (cv::countNonZero(fitted) == 0)
            return coded_failure("ERR_INVALID_PARAM", "Mask is empty");
        return fitted;
    });
}
